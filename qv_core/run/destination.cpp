#include "qv_core/run/destination.hpp"

#include <fmt/core.h>

#include "qv_core/platform/room.hpp"
#include "qv_core/run/status.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::run {

namespace fs = std::filesystem;

namespace {

/// Returns the error that a transfer would have reported for such a folder, with its i18n key.
RunError unwritable(const fs::path& folder, const std::error_code& reason) {
  const std::string name = qv_sdk::text::replace_invalid(folder.string());
  if (platform::is_lack_of_room(reason)) {
    return RunError("there is no room left in " + name, "transfer.no_room", {{"folder", name}});
  }
  return RunError(fmt::format("nothing can be saved in {}: {}", name, reason.message()), "transfer.folder_unwritable",
                  {{"folder", name}, {"detail", reason.message()}});
}

/// Returns whether the folder stands in which a disk was mounted, without that disk.
bool is_unmounted(const fs::path& mount) {
  return mount.has_relative_path() && fs::is_directory(mount) && qv_sdk::platform::mount_of(mount) != mount;
}

}  // namespace

bool destination_is_stranded(const fs::path& destination, const fs::path& mount, const CorePaths& paths) {
  if (qv_sdk::is_within(mount, destination) && is_unmounted(mount)) {
    return !fs::exists(destination) || (destination == mount && fs::is_empty(destination));
  }
  return !fs::exists(destination) && !fs::exists(destination.parent_path()) &&
         !qv_sdk::is_within(paths.install_dir, destination) && !qv_sdk::is_within(paths.downloads_dir, destination);
}

bool make_destination(const Project& project, const fs::path& mount, const CorePaths& paths) {
  const fs::path& destination = project.destination;
  try {
    if (project.lacks_portable_root && !fs::exists(destination)) {
      throw RunError(fmt::format("{} would be another folder without --portable-root", destination.string()),
                     "run.portable_root_missing", {{"path", destination.string()}});
    }
    if (destination_is_stranded(destination, mount, paths)) {
      throw RunError(fmt::format("the folder holding {} is not there either", destination.string()),
                     "run.destination_unreachable", {{"path", destination.string()}});
    }
    if (fs::is_directory(destination)) {
      return false;
    }
    fs::create_directories(destination);
    return true;
  } catch (const fs::filesystem_error& failure) {
    throw unwritable(destination, failure.code());
  }
}

}  // namespace qv_core::run
