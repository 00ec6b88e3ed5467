#pragma once

#include <cstdint>
#include <filesystem>

namespace qv_core::storage {

/// A few megabytes on the installation's disk that the core takes for itself while it runs. When the disk is full, they
/// go to what has to be put on record as a person deletes files, which is how they make room; and to the last writes
/// before the core's end.
///
/// All of it may wait for the disk.
class SpareRoom {
 public:
  static constexpr std::int64_t SIZE = 8 << 20;
  static constexpr std::int64_t A_CHANGE = 1 << 20;  ///< what some hundred changed pages take of a database's log

  /// Gives back what a killed core has left.
  explicit SpareRoom(const std::filesystem::path& install_dir);

  /// Takes it, or as much of it as there is.
  void keep() const;
  void give_back() const;

  /// Makes sure that commits to this database, which is open, find so much room. Fails when there isn't any even so.
  void claim(const std::filesystem::path& database, std::int64_t bytes = A_CHANGE) const;

 private:
  std::filesystem::path file_;
};

}  // namespace qv_core::storage
