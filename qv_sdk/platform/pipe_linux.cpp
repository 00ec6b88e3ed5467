/*
 * Makes pipes and moves bytes through them without waiting for the whole amount. Reading and
 * writing share `try_io`, which tells "would block" from a failure; the callers turn that into
 * `std::nullopt` or 0.
 */
#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <array>

#include "qv_sdk/platform/checked.hpp"
#include "qv_sdk/platform/pipe.hpp"

namespace qv_sdk::platform {
namespace {

/// Returns how many bytes `call` has moved, or `std::nullopt` if it would have blocked.
std::optional<std::size_t> try_io(const auto& call, const char* what) {
  const ssize_t count = TEMP_FAILURE_RETRY(call());
  // Must come before `checked`, which would throw for it. Interrupted calls have been repeated by
  // then.
  if (count < 0 && errno == EAGAIN) {
    return std::nullopt;
  }
  return static_cast<std::size_t>(checked(count, what));
}

}  // namespace

Pipe::Pipe() {
  std::array<int, 2> ends{};
  checked(pipe2(ends.data(), O_CLOEXEC), "cannot make a pipe");
  reading = Descriptor(ends[0]);
  writing = Descriptor(ends[1]);
  // If standard input is closed, for example, pipe2 may give out 0, and the end would pass for
  // that stream.
  for (Descriptor* end : {&reading, &writing}) {
    if (end->number() <= STDERR_FILENO) {
      *end = duplicate(end->number());
    }
  }
}

// The result points into `buffer`, which must outlive it and mustn't be empty: 0 bytes would look
// like a closed pipe.
std::optional<std::string_view> read_some(const Descriptor& end, std::span<char> buffer) {
  const auto count = try_io([&] { return read(end.number(), buffer.data(), buffer.size()); }, "cannot read the pipe");
  return count ? std::optional(std::string_view(buffer.data(), *count)) : std::nullopt;
}

std::size_t bytes_available(const Descriptor& end) {
  int bytes = 0;
  checked(ioctl(end.number(), FIONREAD, &bytes), "cannot look into the pipe");
  return static_cast<std::size_t>(bytes);
}

std::size_t write_some(const Descriptor& end, std::string_view bytes) {
  return try_io([&] { return write(end.number(), bytes.data(), bytes.size()); }, "cannot write to the pipe")
      .value_or(0);
}

}  // namespace qv_sdk::platform
