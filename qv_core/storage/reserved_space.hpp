#pragma once

#include <cstdint>
#include <filesystem>

namespace qv_core::storage {

/// A few megabytes on the installation's disk that the core reserves while it runs. When the disk is full, they are
/// spent on the records that must be written as a person deletes files, which is how people free disk space, and on the
/// last writes before the core ends.
///
/// Every function may block on the disk.
class ReservedSpace {
 public:
  static constexpr std::int64_t SIZE = 8 << 20;
  static constexpr std::int64_t CHANGE_SIZE = 1 << 20;  ///< what some 250 changed pages take in a database's log

  /// Frees what a killed core has left reserved.
  explicit ReservedSpace(const std::filesystem::path& install_dir);

  /// Reserves `SIZE` bytes, or as many as the disk has.
  void reserve() const;
  void release() const;

  /// Reserves `bytes` for commits to `database`, which must be open. If the disk is full, takes them from the reserved
  /// space. Throws a std::filesystem::filesystem_error if there isn't enough even so.
  void claim(const std::filesystem::path& database, std::int64_t bytes = CHANGE_SIZE) const;

 private:
  std::filesystem::path file_;
};

}  // namespace qv_core::storage
