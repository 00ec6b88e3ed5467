/*
 * Maps old plug-in ids to new ones by the `RENAMED` table, and moves state folders accordingly.
 * `is_superseded` only looks at the disk, while `move_state_folders` tries each pair of ids in
 * each project, and a folder that can't be moved doesn't stop the rest.
 */
#include "qv_core/plugins/renamed.hpp"

#include <algorithm>

#include "qv_core/support/folders.hpp"
#include "qv_sdk/commands.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::plugins {
namespace {

namespace fs = std::filesystem;

constexpr qv_sdk::Logger LOG("qv_core.plugins.renamed");

bool move_state_folder(const fs::path& project, const RenamedPlugin& ids) {
  const fs::path old_folder = qv_sdk::commands::state_dir_of(project, ids.old_id);
  const fs::path new_folder = qv_sdk::commands::state_dir_of(project, ids.new_id);
  try {
    // Also the case once the folder has been moved, so a repeated call does nothing.
    if (!fs::is_directory(old_folder)) {
      return false;
    }
    // Has to come before the rename: on POSIX, renaming a folder onto an empty one replaces it
    // without an error.
    if (fs::exists(new_folder)) {  // a run under the new id has made its own, and either may hold what matters
      LOG.warning("project {} keeps plugin folders under both {} and {}; both are left as they are",
                  project.filename().string(), ids.old_id, ids.new_id);
      return false;
    }
    fs::rename(old_folder, new_folder);
    return true;
  } catch (const fs::filesystem_error&) {
    LOG.because(std::current_exception())
        .warning("could not move {} to {}; trying again at the next start", old_folder.string(), new_folder.string());
    return false;
  }
}

std::vector<fs::path> projects_in(const fs::path& projects_dir) {
  try {
    return entries_of(projects_dir);
  } catch (const fs::filesystem_error& error) {
    LOG.warning("could not read {}: {}; trying again at the next start", projects_dir.string(), error.code().message());
    return {};
  }
}

}  // namespace

std::optional<std::string_view> new_id_of(std::string_view old_id) {
  const auto* const found = std::ranges::find(RENAMED, old_id, &RenamedPlugin::old_id);
  return found == RENAMED.end() ? std::nullopt : std::optional(found->new_id);
}

bool is_superseded(const fs::path& directory) {
  const auto successor = new_id_of(directory.filename().string());
  // With an error code, a successor that can't be looked at counts as absent instead of throwing,
  // so the old plug-in is still loaded.
  std::error_code unknown;
  return successor && fs::is_directory(directory.parent_path() / *successor, unknown);
}

std::size_t move_state_folders(const fs::path& projects_dir) {
  std::size_t moved = 0;
  for (const fs::path& project : projects_in(projects_dir)) {
    for (const RenamedPlugin& ids : RENAMED) {
      // A project in which both plug-ins' old folders are moved adds 2.
      moved += move_state_folder(project, ids) ? 1U : 0U;
    }
  }
  if (moved > 0) {
    LOG.info("moved {} plugin folder(s) to the ids their plugins took", moved);
  }
  return moved;
}

}  // namespace qv_core::plugins
