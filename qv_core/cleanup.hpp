#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/file.hpp"

/// The only place where the core deletes and renames downloaded files. It deletes what a project has on record, never
/// what a folder contains: the destination may be the person's own folder for downloads. Other programs may write there
/// too, so no link is followed that appears between the check of a path and its use.
///
/// All functions block on the disk. A deletion never throws because of the disk.
namespace qv_core::cleanup {

/// What became of the recorded files. A file that had gone before counts in neither number.
struct Removal {
  std::int64_t files_removed = 0;
  std::int64_t files_kept = 0;  ///< they aren't the project's alone, lie elsewhere, or couldn't be deleted
  bool folder_removed = false;  ///< the destination itself: set by callers of `remove_if_empty`

  Removal& operator+=(const Removal& more);
};

/// Deletes files of a project by their paths in its destination, in as many portions as the caller likes.
class DownloadRemover {
 public:
  explicit DownloadRemover(const std::filesystem::path& destination, qv_sdk::NameRules names = {});
  DownloadRemover(const DownloadRemover&) = delete;
  DownloadRemover& operator=(const DownloadRemover&) = delete;
  ~DownloadRemover();

  /// From now on, these files stay: they are somebody else's, too.
  void keep(std::span<const std::string> paths);

  /// With `since`, files that have changed later stay, too: somebody else has put them there.
  void remove(std::span<const std::string> paths, std::optional<qv_sdk::platform::FileTime> since = {});

  /// Removes the folders that are empty now, but never the destination itself. Returns once all is on the disk.
  Removal finish();

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

/// Deletes the files at these paths in the destination, as a `DownloadRemover` does.
Removal remove_downloads(const std::filesystem::path& destination, std::span<const std::string> paths);

/// Removes all empty folders in a destination, and then the destination itself if nothing is left in it. Returns
/// whether the destination was removed. Only for a destination that the core has created: in any other, an empty folder
/// may be somebody's.
bool remove_if_empty(const std::filesystem::path& destination);

/// Returns the path below `root` that a recorded path names, or `std::nullopt` if it leads anywhere else. Follows links
/// on the way, but not a link at the end, which is itself the file. `root` must be a real path.
std::optional<std::filesystem::path> inside(const std::filesystem::path& root, std::string_view relative);

/// Renames a file within its folder. Returns false if the name is taken, and true once the new name is on the disk.
/// `file` is a path that `inside` has returned. Throws std::filesystem::filesystem_error.
bool rename_file(const std::filesystem::path& file, const std::filesystem::path& name);

/// Returns whether anything exists at this path, even a link that leads nowhere. Returns false, with a warning, if the
/// path can't be examined: a plug-in may have recorded a name that no disk accepts, and that must not cost the whole
/// project.
bool is_there(const std::filesystem::path& path);

}  // namespace qv_core::cleanup
