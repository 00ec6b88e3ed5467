#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <string>

#include "qv_core/platform/process_lock.hpp"
#include "qv_sdk/text/digits.hpp"

namespace qv_core::platform {

ProcessLock::ProcessLock(const std::filesystem::path& file) : path_(file) {
  // Opened for writing, since network file systems refuse an exclusive lock otherwise.
  const qv_sdk::platform::Descriptor opened(open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, S_IRUSR | S_IWUSR));
  if (!opened) {
    fail("cannot open");
  }
  descriptor_ = qv_sdk::platform::duplicate(opened.number());  // this process may lack a standard stream
}

bool ProcessLock::try_lock() {
  while (flock(descriptor_.number(), LOCK_EX | LOCK_NB) != 0) {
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
      ftruncate(descriptor_.number(), 0) == 0 && pwrite(descriptor_.number(), id.data(), id.size(), 0) > 0;
  return true;
}

std::optional<std::int64_t> ProcessLock::holder() const {
  std::array<char, 32> text{};
  const ssize_t size = pread(descriptor_.number(), text.data(), text.size(), 0);
  return size > 0 ? qv_sdk::text::whole_number({text.data(), static_cast<std::size_t>(size)}) : std::nullopt;
}

void ProcessLock::fail(const char* what) const {
  throw std::filesystem::filesystem_error(what, path_, std::error_code(errno, std::generic_category()));
}

}  // namespace qv_core::platform
