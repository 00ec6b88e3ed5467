/*
 * Gets a project's destination ready for saving, and turns what prevents that into a RunError with
 * a text, an i18n key and its parameters. make_destination asks about the disk before it looks at
 * the folder: on a disk that is away the folder seems to be missing, and creating it could put a
 * new one on whichever disk holds the empty mount point.
 */
#include "qv_core/run/destination.hpp"

#include <fmt/core.h>

#include "qv_core/platform/space.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::run {

namespace fs = std::filesystem;

namespace {

/// Returns the error that a transfer would have reported for such a folder, with its i18n key.
RunError write_error(const fs::path& folder, const std::error_code& reason) {
  const std::string name = qv_sdk::text::replace_invalid(folder.string());
  if (platform::is_out_of_space(reason)) {
    return RunError("there is no room left in " + name, "transfer.no_room", {{"folder", name}});
  }
  return RunError(fmt::format("nothing can be saved in {}: {}", name, reason.message()), "transfer.folder_unwritable",
                  {{"folder", name}, {"detail", reason.message()}});
}

}  // namespace

RunError disk_away_error(const fs::path& destination) {
  const std::string name = qv_sdk::text::replace_invalid(destination.string());
  return RunError(fmt::format("the disk with {} is not there", name), "run.disk_away", {{"path", name}});
}

bool make_destination(const DestinationDisk& disk, const CorePaths& paths) {
  const fs::path& destination = disk.destination();
  try {
    if (disk.is_away()) {
      throw disk.is_root_missing()
          ? RunError(fmt::format("{} would be another folder without --portable-root", destination.string()),
                     "run.portable_root_missing", {{"path", destination.string()}})
          : disk_away_error(destination);
    }
    if (fs::is_directory(destination)) {
      return false;
    }
    // If `/mnt/a` is there but `/mnt/a/b` isn't, `b` is made. If `/mnt/a` is missing too, this
    // throws, unless the destination belongs to one of the two folders.
    if (!fs::exists(destination) && !fs::exists(destination.parent_path()) &&
        !qv_sdk::is_within(paths.install_dir, destination) && !qv_sdk::is_within(paths.downloads_dir, destination)) {
      throw RunError(fmt::format("the folder holding {} is not there either", destination.string()),
                     "run.destination_unreachable", {{"path", destination.string()}});
    }
    fs::create_directories(destination);
    return true;
  } catch (const fs::filesystem_error& failure) {
    // The checks above can throw this as well, for example if a parent folder may not be read.
    throw write_error(destination, failure.code());
  }
}

}  // namespace qv_core::run
