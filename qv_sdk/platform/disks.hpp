#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qv_sdk/platform/file.hpp"

namespace qv_sdk::platform {

/// Flushes many files by one wait for their whole disk, which takes hardly longer than the flush of a single one. Files
/// may lie on different disks.
///
/// Returns for each file whether all that was written to it is on the disk. If not, nothing is known of it, and the
/// caller must flush it by itself, which also tells what is wrong. That is so for all files of a disk
/// - if there are fewer than eight, for which it isn't worth it,
/// - if anything that was written there was lost, whosever it was,
/// - if its file system isn't known to tell of that, as those on a network aren't,
/// - if much waits to be written, since what others have written is flushed, too.
///
/// A disk is asked through its first file in `files`, and tells only of losses since that file was opened. So that one
/// must have been opened before any other file of the disk was written to.
std::vector<bool> flush_together(std::span<const File* const> files);

/// Blocks until everything that was written to the disk of this folder is there, whoever has written it. Suits folders
/// with thousands of files. Throws std::system_error.
void flush_disk_of(const std::filesystem::path& folder);

/// Returns whether a disk is mounted in exactly this folder. Looks at the folder itself, which mounts a share that the
/// system only mounts while it is used: the list of mounts may not have that.
bool is_mounted(const std::filesystem::path& folder);

/// Returns the folder in which the disk of this path is mounted, without links. Returns an empty path for the system's
/// own disk, which is always there. The path needn't exist.
std::filesystem::path mount_of(const std::filesystem::path& path);

/// Throws std::filesystem::filesystem_error, with the code `no_such_device`, if the disk has gone for which `mount_of`
/// has returned this.
void ensure_mounted(const std::filesystem::path& mount);

/// The disks that are mounted, as the system lists them. To make this object asks no disk, since one may not answer.
class Mounts {
 public:
  Mounts();

  struct Mount {
    std::uint64_t id = 0;  ///< may be reused once the disk is unmounted and nothing on it is open
    std::filesystem::path folder;
  };

  /// Returns the mount that has this absolute path, by its text: a link counts as a folder.
  Mount find_mount(const std::filesystem::path& path) const;

  /// Follows the path, with its links, as long as that asks no other disk than the one of `find_mount`. Returns where
  /// it goes on, or `std::nullopt` if it stays on that disk. Blocks on it.
  std::optional<std::filesystem::path> path_on_other_disk(const std::filesystem::path& path) const;

 private:
  std::optional<std::filesystem::path> path_on_other_disk(const Mount& disk, const std::filesystem::path& path,
                                                          int links) const;

  std::map<std::string, std::uint64_t, std::less<>> ids_;  ///< by their folders
};

}  // namespace qv_sdk::platform
