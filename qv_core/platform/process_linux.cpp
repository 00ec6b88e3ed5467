/*
 * Asks Linux about this process, its environment and its limits, and prepares its standard streams
 * and its limit on descriptors. Limits pass through one helper, which fails loudly instead of
 * returning a value that wasn't read. Raising the limit leaves the former one in `limit_at_start`,
 * where a later call finds it. The streams should be secured before other files are opened, since
 * a file could take the number of a closed stream.
 */
#include <fcntl.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <csignal>
#include <ctime>
#include <initializer_list>
#include <string>

#include "qv_core/platform/process.hpp"
#include "qv_sdk/platform/checked.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_core::platform {
namespace {

// Stays empty if the soft limit already equals the hard one or the system refuses to raise it.
std::optional<std::size_t> limit_at_start;

rlimit descriptor_limits() {
  rlimit limits{};
  qv_sdk::platform::checked(getrlimit(RLIMIT_NOFILE, &limits), "cannot read the limit on descriptors");
  return limits;
}

}  // namespace

std::string_view os_name() { return "linux"; }

// "Own" means the same user, not this very process. The folder of an ended process is gone, so
// `stat` fails and the answer is false.
bool is_own_process(std::int64_t id) {
  struct stat process{};
  return stat(("/proc/" + std::to_string(id)).c_str(), &process) == 0 && process.st_uid == geteuid();
}

Environment own_environment() {
  Environment variables;
  for (char** entry = environ; *entry != nullptr; ++entry) {
    std::string_view value = *entry;
    const std::string_view name = qv_sdk::text::consume_until(value, "=");
    variables.emplace(name, value);  // keeps the first value of a name that comes twice, as `getenv` does
  }
  return variables;
}

void secure_standard_output() {
  // Writing to a closed pipe then fails with EPIPE instead of ending the process.
  std::signal(SIGPIPE, SIG_IGN);
  for (const int stream : {STDOUT_FILENO, STDERR_FILENO}) {
    if (fcntl(stream, F_GETFD) >= 0) {
      continue;
    }
    // `open` takes the lowest free number. If 0 is open and 1 is closed, it returns 1, the stream
    // itself, which must stay open.
    if (const int null_device = open("/dev/null", O_WRONLY); null_device >= 0 && null_device != stream) {
      dup2(null_device, stream);
      close(null_device);
    }
  }
}

void write_to_console(std::string_view text) {
  pollfd console{STDERR_FILENO, POLLOUT, 0};
  // The timeout of 0 means that a full pipe ends the output instead of blocking, so the text may
  // be cut short. An error or a hang-up adds other bits to `revents` and ends it too.
  while (!text.empty() && poll(&console, 1, 0) == 1 && console.revents == POLLOUT) {
    // A pipe that is ready has room for PIPE_BUF bytes; a larger write could block.
    const ssize_t written = write(STDERR_FILENO, text.data(), std::min<std::size_t>(text.size(), PIPE_BUF));
    if (written < 0) {
      return;
    }
    text.remove_prefix(static_cast<std::size_t>(written));
  }
}

std::size_t descriptor_limit() { return descriptor_limits().rlim_cur; }

void raise_descriptor_limit() {
  const rlimit present = descriptor_limits();
  const rlimit raised{present.rlim_max, present.rlim_max};
  // If the system refuses, the core can have fewer connections, and nothing worse happens.
  if (present.rlim_cur < present.rlim_max && setrlimit(RLIMIT_NOFILE, &raised) == 0) {
    limit_at_start = present.rlim_cur;
  }
}

std::optional<std::size_t> descriptor_limit_at_start() { return limit_at_start; }

qv_sdk::RealSeconds thread_cpu_time() {
  timespec time{};
  qv_sdk::platform::checked(clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time), "cannot read a thread's time");
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

}  // namespace qv_core::platform
