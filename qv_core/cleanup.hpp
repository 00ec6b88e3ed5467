#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

/// The one place where the core deletes and renames a person's files. What goes is what a project has on record, never
/// what a folder holds: the destination may be the person's own folder for downloads. Others may use it too, so no link
/// is followed that turns up between a path's check and the step.
///
/// Everything here waits for the disk, and no deletion fails because of it.
namespace qv_core::cleanup {

/// What became of the recorded files. One that had gone before is in neither number.
struct Removal {
  std::int64_t files_removed = 0;
  std::int64_t files_kept = 0;  ///< they aren't the project's alone, lie elsewhere, or the disk wouldn't give them up
  bool folder_removed = false;  ///< the destination itself, which only `remove_if_empty` does
};

/// Deletes what lies at these paths from the destination, and the folders that this leaves empty, but never the
/// destination itself. Files that are also `somebody_elses` are kept. Returns early once `stop` is requested.
Removal remove_downloads(const std::filesystem::path& destination, std::span<const std::string> relative_paths,
                         std::span<const std::string> somebody_elses = {}, const std::stop_token& stop = {});

/// Removes all empty folders in a destination that the core has made, and then the destination itself if nothing is
/// left in it. Returns whether it went.
bool remove_if_empty(const std::filesystem::path& destination);

/// The place under `root` that a recorded path names, or nothing when it leads anywhere else. Links on the way are
/// followed, but not a link at its end: that is itself the file. `root` must be a real path.
std::optional<std::filesystem::path> inside(const std::filesystem::path& root, std::string_view relative);

/// Gives a file another name in its folder, unless that is taken. Returns whether it did, once that is on the disk.
/// `file` is a path that `inside` has returned. Throws std::filesystem::filesystem_error.
bool rename_file(const std::filesystem::path& file, const std::filesystem::path& name);

/// Whether anything has this name, be it a link that leads nowhere. What can't be looked at counts as gone: a plug-in
/// may have had a name recorded that no disk takes, and that must not cost the whole project.
bool is_there(const std::filesystem::path& path);

}  // namespace qv_core::cleanup
