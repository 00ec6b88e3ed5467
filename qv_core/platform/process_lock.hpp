#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

#include "qv_sdk/platform/descriptor.hpp"

namespace qv_core::platform {

/// An exclusive lock on a file, for one process at a time. The file holds the id of the process that has it.
///
/// The lock is released when this object is destroyed, and at the latest when all threads of the process have ended.
/// Children don't inherit it.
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
  qv_sdk::platform::Descriptor descriptor_;
};

}  // namespace qv_core::platform
