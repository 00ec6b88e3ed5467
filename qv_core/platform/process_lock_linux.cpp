#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <string>

#include "qv_core/platform/process_lock.hpp"
#include "qv_sdk/platform/descriptor.hpp"
#include "qv_sdk/text/digits.hpp"

namespace qv_core::platform {

ProcessLock::ProcessLock(const std::filesystem::path& file) : path_(file) {
  // Opened for writing, since network file systems refuse an exclusive lock otherwise.
  const qv_sdk::platform::Descriptor opened(open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, S_IRUSR | S_IWUSR));
  // Moved above the numbers of the standard streams, since this process may have been started without one of them.
  descriptor_ = opened ? fcntl(opened.number(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1) : -1;
  if (descriptor_ < 0) {
    fail("cannot open");
  }
}

bool ProcessLock::try_lock() {
  while (flock(descriptor_, LOCK_EX | LOCK_NB) != 0) {
    if (errno == EWOULDBLOCK) {
      return false;
    }
    if (errno != EINTR) {
      fail("cannot lock");
    }
  }
  // Emptied first, so that no reader sees the end of a longer number behind this one. The lock holds anyway.
  const std::string id = std::to_string(getpid());
  [[maybe_unused]] const bool is_written =
      ftruncate(descriptor_, 0) == 0 && pwrite(descriptor_, id.data(), id.size(), 0) > 0;
  return true;
}

std::optional<std::int64_t> ProcessLock::holder() const {
  std::array<char, 32> text{};
  const ssize_t size = pread(descriptor_, text.data(), text.size(), 0);
  return size > 0 ? qv_sdk::text::whole_number({text.data(), static_cast<std::size_t>(size)}) : std::nullopt;
}

void ProcessLock::fail(const char* what) const {
  throw std::filesystem::filesystem_error(what, path_, std::error_code(errno, std::generic_category()));
}

}  // namespace qv_core::platform
