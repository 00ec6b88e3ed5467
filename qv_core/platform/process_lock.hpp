#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

namespace qv_core::platform {

/// An exclusive lock on a file, for one process at a time. The file holds the id of the process that has it.
///
/// The lock can't be released: it lasts until the process has ended, however that ends, since what still runs on the
/// way out may still write. Children don't inherit it.
class ProcessLock {
 public:
  /// Opens the file. If it is missing, creates it, readable by its owner alone. Throws
  /// std::filesystem::filesystem_error.
  explicit ProcessLock(const std::filesystem::path& file);

  /// Returns false while another process has the lock, and never blocks. Throws std::filesystem::filesystem_error where
  /// the file system can't lock.
  bool try_lock();

  /// Returns the process that has the lock, or `std::nullopt` if the file doesn't say: on a full disk it is empty.
  std::optional<std::int64_t> holder() const;

 private:
  [[noreturn]] void fail(const char* what) const;

  std::filesystem::path path_;
  int descriptor_ = -1;
};

}  // namespace qv_core::platform
