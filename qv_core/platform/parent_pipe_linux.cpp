/*
 * Takes over the pipe or socket on standard input, and watches it for the end that tells of the
 * parent's. The constructor checks what is there, keeps it under another number and leaves the
 * null device in its place. `read_to_end` then reads without blocking and waits in `poll`, which a
 * stop request wakes through the event descriptor.
 */
#include <fcntl.h>
#include <fmt/core.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <string>
#include <system_error>

#include "qv_core/platform/parent_pipe.hpp"
#include "qv_sdk/platform/checked.hpp"

namespace qv_core::platform {
namespace {

using qv_sdk::platform::checked;
using qv_sdk::platform::Descriptor;

/// Returns the mode as `ls -l` shows it: "crw-rw-rw-".
std::string mode_text(mode_t mode) {
  std::string text = "?rwxrwxrwx";
  // The type's bits become an index: a FIFO's 0010000 gives 1, and so "p".
  text[0] = "?pc?d?b?-?l?s???"[(mode & S_IFMT) >> 12];
  for (std::size_t position = 1; position < text.size(); ++position) {
    // Position 1 tests 0400, the owner's right to read, and position 9 tests 0001.
    if ((mode & (01000U >> position)) == 0) {
      text[position] = '-';
    }
  }
  return text;
}

Descriptor take_stdin() {
  struct stat found{};
  if (fstat(STDIN_FILENO, &found) != 0) {
    throw ParentPipeRefused("--exit-with-parent needs a pipe on stdin, and there is none: " +
                            std::generic_category().message(errno));
  }
  if (!S_ISFIFO(found.st_mode) && !S_ISSOCK(found.st_mode)) {
    throw ParentPipeRefused(
        fmt::format("--exit-with-parent needs a pipe or a socket on stdin; this process has {} there, which would read "
                    "as a parent already gone",
                    mode_text(found.st_mode)));
  }
  // Has to come before `dup2`, which closes what standard input referred to.
  Descriptor channel = qv_sdk::platform::duplicate(STDIN_FILENO);
  const Descriptor null_device(checked(open("/dev/null", O_RDONLY | O_CLOEXEC), "cannot open the null device"));
  checked(dup2(null_device.number(), STDIN_FILENO), "cannot replace stdin");
  checked(fcntl(channel.number(), F_SETFL, O_NONBLOCK), "cannot watch the parent's pipe");  // only `poll` may block
  return channel;
}

}  // namespace

ParentPipe::ParentPipe()
    : channel_(take_stdin()), interruption_(checked(eventfd(0, EFD_CLOEXEC), "cannot watch the parent's pipe")) {}

bool ParentPipe::read_to_end(const std::stop_token& stop) const {
  // Runs at once if the stop was requested before. Nobody reads the event, so it stays readable
  // and no later `poll` can miss it.
  const std::stop_callback interrupt(stop, [this] { eventfd_write(interruption_.number(), 1); });
  std::array<char, 4096> dropped{};
  while (!stop.stop_requested()) {
    const ssize_t count = read(channel_.number(), dropped.data(), dropped.size());
    if (count < 0 && (errno == EAGAIN || errno == EINTR)) {
      std::array<pollfd, 2> either{{{channel_.number(), POLLIN, 0}, {interruption_.number(), POLLIN, 0}}};
      poll(either.data(), either.size(), -1);  // however it ends, the next read tells
    } else if (count <= 0) {
      // Zero is the end of the stream, and an error other than the two above counts as one.
      return true;
    }
  }
  return false;
}

}  // namespace qv_core::platform
