/*
 * Reserves disk space behind the end of a file, and recognizes the errors that mean a lack of it.
 */
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <cerrno>

#include "qv_core/platform/space.hpp"
#include "qv_sdk/platform/descriptor.hpp"
#include "qv_sdk/platform/file.hpp"

namespace qv_core::platform {

bool is_out_of_space(const std::error_code& error) {
  return qv_sdk::platform::is_disk_full(error) || error == std::errc::file_too_large;
}

void reserve_space(const std::filesystem::path& file, std::int64_t bytes) {
  const qv_sdk::platform::Descriptor opened(open(file.c_str(), O_WRONLY | O_CLOEXEC));
  struct stat found{};
  // If `open` failed, its `errno` stays untouched until the exception below.
  int result = opened ? fstat(opened.number(), &found) : -1;
  rlimit limit{};
  // With a limit of 1000 bytes, a file of 900 can't grow by 200, as 1100 is over it.
  if (result == 0 && getrlimit(RLIMIT_FSIZE, &limit) == 0 &&
      limit.rlim_cur < static_cast<rlim_t>(found.st_size + bytes)) {
    result = -1;  // some disks would reserve more than this limit lets the file hold
    errno = EFBIG;
  }
  if (result == 0) {
    do {
      // Starts at the present end and keeps the visible length; a signal may interrupt it, so it
      // is repeated then.
      result = fallocate(opened.number(), FALLOC_FL_KEEP_SIZE, found.st_size, bytes);
    } while (result != 0 && errno == EINTR);
  }
  if (result != 0 && errno != EOPNOTSUPP) {
    throw std::filesystem::filesystem_error("cannot claim room for", file,
                                            std::error_code(errno, std::generic_category()));
  }
}

}  // namespace qv_core::platform
