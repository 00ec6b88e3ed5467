#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/storage/database.hpp"

namespace qv_core {

/// Where disks with the files of projects were mounted.
struct KnownMounts {
  std::filesystem::path own{};  ///< that of the project in question; empty if it uses the system's disk, or isn't known
  std::vector<std::filesystem::path> all{};  ///< those of all projects, also of deleted ones
};

/// The disk on which a project's files belong. A stick, a share or a second disk may be away. The folder in which it is
/// mounted often stays, and what is saved there lands on another disk, where nobody sees it once the right one is back.
///
/// This class only tells whether the disk is there. What follows is up to those who ask. While it is away,
/// - projects are created and restored all the same;
/// - a run fails before it has made any folder (`run::make_destination`);
/// - a run whose disk goes in the meantime ends: its pump looks before each file that it begins, and the core before it
///   puts files on record;
/// - files can't be thrown away, nor deleted with their project, since they would be there again;
/// - a deletion that the core's end has cut short is called off, and its project stays.
class DestinationDisk {
 public:
  /// `is_root_missing` says that the destination lies in a portable folder of which the core wasn't told.
  DestinationDisk(std::filesystem::path destination, KnownMounts mounts, bool is_root_missing)
      : destination_(std::move(destination)), mounts_(std::move(mounts)), is_root_missing_(is_root_missing) {}

  const std::filesystem::path& destination() const { return destination_; }
  bool is_root_missing() const { return is_root_missing_; }

  /// Returns false whenever the destination has anything in it: somebody may have given the disk away, and have copied
  /// the files. Blocks on the disk.
  bool is_away() const;

 private:
  std::filesystem::path destination_;
  KnownMounts mounts_;
  bool is_root_missing_;
};

/// Keeps where disks were mounted, in the core's database. What was noted on another machine doesn't count: a folder
/// that had a disk of its own there may be a plain one here. Belongs to the loop's thread.
class MountRepository {
 public:
  explicit MountRepository(storage::Database& core_db);

  KnownMounts known_mounts(std::string_view project_id) const;

  /// Remembers where the disk of a project's destination is mounted now, as `qv_sdk::platform::mount_of` returns it.
  void note(std::string_view project_id, const std::filesystem::path& mount);

  /// To be called when the project is deleted. What was noted for it still counts for others.
  void keep_after_deletion(std::string_view project_id);

 private:
  storage::Database& db_;
  const std::string owner_;
};

}  // namespace qv_core
