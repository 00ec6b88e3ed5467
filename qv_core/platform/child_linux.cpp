#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <cstdlib>
#include <ctime>
#include <stdexcept>

#include "qv_core/platform/child.hpp"
#include "qv_core/platform/process.hpp"
#include "qv_sdk/platform/checked.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_core::platform {
namespace {

using qv_sdk::platform::checked;
using qv_sdk::platform::Descriptor;

/// Texts in the form that `execve` takes.
class ArgumentArray {
 public:
  explicit ArgumentArray(std::vector<std::string> texts) : texts_(std::move(texts)) {
    for (std::string& text : texts_) {
      if (qv_sdk::text::has_nul(text)) {
        throw std::invalid_argument("a command or its environment holds a NUL");
      }
      pointers_.push_back(text.data());
    }
    pointers_.push_back(nullptr);
  }
  ArgumentArray(const ArgumentArray&) = delete;
  ArgumentArray& operator=(const ArgumentArray&) = delete;
  ~ArgumentArray() = default;

  char* const* list() const { return pointers_.data(); }

 private:
  std::vector<std::string> texts_;
  std::vector<char*> pointers_;
};

std::vector<std::string> assignments(const Environment& environment) {
  std::vector<std::string> texts;
  for (const auto& [name, value] : environment) {
    (texts.emplace_back(name) += '=') += value;
  }
  return texts;
}

/// All that the child needs, made before it exists, since the child itself can't allocate.
struct ExecArguments {
  const Launch& launch;
  ArgumentArray command{launch.command};
  ArgumentArray environment{assignments(launch.environment)};
  pid_t parent = getpid();
  std::optional<std::size_t> descriptor_limit = descriptor_limit_at_start();
  volatile int error = 0;  ///< the child writes its `errno` here if it fails to become the program
};

// From here to `exec_program`, the code runs in the child while it still shares the core's memory. It makes system
// calls and nothing else: it neither allocates nor locks nor throws.

/// Asks for SIGKILL when the parent dies. Returns false if the parent has died already: no signal would come then.
bool die_with(pid_t parent) { return prctl(PR_SET_PDEATHSIG, SIGKILL) == 0 && getppid() == parent; }

bool connect_descriptors(const Launch& launch) {
  const int null_device = open("/dev/null", O_RDWR);
  return null_device >= 0 && dup2(null_device, STDIN_FILENO) >= 0 &&
         dup2(launch.output.value_or(null_device), STDOUT_FILENO) >= 0 &&
         dup2(launch.errors.value_or(null_device), STDERR_FILENO) >= 0 &&
         close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC) == 0 &&  // libraries don't all set the flag
         std::ranges::all_of(launch.inherited, [](int number) { return fcntl(number, F_SETFD, 0) == 0; });
}

bool restore_descriptor_limit(std::optional<std::size_t> limit) {
  if (!limit) {
    return true;
  }
  rlimit limits{};
  if (getrlimit(RLIMIT_NOFILE, &limits) != 0) {
    return false;
  }
  limits.rlim_cur = std::min<rlim_t>(*limit, limits.rlim_max);
  return setrlimit(RLIMIT_NOFILE, &limits) == 0;
}

bool limit_memory(std::optional<std::size_t> limit) {
  if (!limit) {
    return true;
  }
  const rlimit none{0, 0};
  rlimit memory{*limit, *limit};
#if __has_feature(address_sanitizer)
  memory = {RLIM_INFINITY, RLIM_INFINITY};  // a child of this build takes terabytes of addresses
#endif
  return setrlimit(RLIMIT_CORE, &none) == 0 && setrlimit(RLIMIT_AS, &memory) == 0;
}

/// Resets the signals that the core handles. Those that it was started to ignore stay ignored, so that a core under
/// `nohup` keeps its workers.
bool restore_signals() {
  for (int number = 1; number < NSIG; ++number) {
    struct sigaction action{};
    if (sigaction(number, nullptr, &action) == 0 && action.sa_handler != SIG_DFL &&
        (action.sa_handler != SIG_IGN || number == SIGPIPE)) {
      std::signal(number, SIG_DFL);
    }
  }
  sigset_t none;
  return sigemptyset(&none) == 0 && sigprocmask(SIG_SETMASK, &none, nullptr) == 0;
}

[[noreturn, gnu::noinline]] void exec_program(ExecArguments& arguments) {
  if (die_with(arguments.parent) && setpgid(0, 0) == 0 && connect_descriptors(arguments.launch) &&
      restore_descriptor_limit(arguments.descriptor_limit) && limit_memory(arguments.launch.max_memory) &&
      restore_signals()) {
    execve(arguments.command.list()[0], arguments.command.list(), arguments.environment.list());
  }
  arguments.error = errno;
  _exit(127);
}

/// Blocks until the child runs its program, or has failed to. `fork` would copy the page tables of the whole core, on
/// its loop; `posix_spawn` can't tie the child to the core's life.
[[gnu::noinline]] pid_t start(ExecArguments& arguments) {
  sigset_t all;
  sigset_t before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);  // no handler of the core's may run in the child
  const pid_t id = vfork();                     // NOLINT(bugprone-unsafe-functions)
  if (id == 0) {
    exec_program(arguments);
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  return checked(id, "cannot start a process");
}

}  // namespace

Child::Child(const Launch& launch) {
  const std::string& program = launch.command.at(0);
  std::signal(SIGPIPE, SIG_IGN);  // writing to a child that has died mustn't end the core
  std::signal(SIGCHLD, SIG_DFL);  // if it were ignored, the system would reap the child, and free its id

  ExecArguments arguments{launch};
  id_ = start(arguments);
  try {
    if (const int error = arguments.error; error != 0) {
      throw std::system_error(error, std::generic_category(), "cannot start " + program);
    }
    end_event_ = Descriptor(checked(static_cast<int>(syscall(SYS_pidfd_open, id_, 0)), "cannot watch a process"));
    if (launch.in_background) {
      constexpr int NICE = 10;
      setpriority(PRIO_PROCESS, static_cast<id_t>(id_), NICE);  // before `execve`, it would make the loop wait too
    }
  } catch (...) {
    kill();
    TEMP_FAILURE_RETRY(waitpid(id_, nullptr, 0));
    throw;
  }
}

void Child::reap() {
  if (exit_code_) {
    return;
  }
  siginfo_t ended{};
  if (waitid(P_PID, static_cast<id_t>(id_), &ended, WEXITED | WNOHANG | WNOWAIT) != 0) {
    exit_code_ = -1;  // some library has reaped it, and kept the code
  } else if (ended.si_pid != 0) {
    kill();  // what is left of its group, whose id is free from the next step on
    int status = 0;
    waitpid(id_, &status, 0);
    exit_code_ = WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
  }
}

std::chrono::nanoseconds Child::cpu_time() const {
  clockid_t clock{};
  timespec time{};
  if (exit_code_ || clock_getcpuclockid(id_, &clock) != 0 || clock_gettime(clock, &time) != 0) {
    return {};
  }
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

bool Child::was_killed() const {
  constexpr int AFTER_REQUEST = 255;  // the exit code of some programs that were asked to end
  constexpr std::array REQUESTS = {-SIGTERM, -SIGKILL, -SIGINT, -SIGHUP, -SIGQUIT, AFTER_REQUEST};
  return exit_code_ && std::ranges::find(REQUESTS, *exit_code_) != REQUESTS.end();
}

void Child::terminate() const {
  signal(SIGTERM);
  signal(SIGCONT);  // a stopped process would never see the request
}

void Child::kill() const { signal(SIGKILL); }

void Child::signal(int number) const {
  if (!exit_code_) {
    ::kill(-id_, number);
  }
}

void end_group_with_parent() {
  int present = 0;
  if (prctl(PR_GET_PDEATHSIG, &present) != 0 || present == 0) {
    return;  // started by hand, in a group that is somebody else's
  }
  const int parent_is_gone = SIGRTMAX;  // which no plug-in handles, blocks or sends by chance
  struct sigaction action{};
  action.sa_handler = [](int) { ::kill(0, SIGKILL); };
  // Until the handler is set, the parent's death still sends SIGKILL, which ends this process alone.
  if (sigaction(parent_is_gone, &action, nullptr) == 0) {
    prctl(PR_SET_PDEATHSIG, parent_is_gone);
  }
  // A killed parent's pipes close a moment before the signal comes, and this process may end in between.
  std::at_quick_exit([] {
    const pid_t group = getpid();
    if (getpgrp() == group) {          // a fork of this process doesn't lead it
      setpgid(0, getpgid(getppid()));  // the signal would end this process, too, and its exit code would be lost
      ::kill(-group, SIGKILL);
    }
  });
}

}  // namespace qv_core::platform
