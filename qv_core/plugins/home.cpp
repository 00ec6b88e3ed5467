/*
 * Moves the recipe editor's old folders from the top of the installation to the plug-in's data
 * folder. A folder whose target is missing is renamed in one step. Otherwise its entries are moved
 * one by one, after a check that no name is taken, and are moved back if one of them fails.
 * Failures are logged and leave the old folder for the next start, so calling this again is the
 * way to recover.
 */
#include "qv_core/plugins/home.hpp"

#include <fmt/ranges.h>

#include <span>

#include "qv_core/support/folders.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::plugins {
namespace {

namespace fs = std::filesystem;

constexpr qv_sdk::Logger LOG("qv_core.plugins.home");

void move_back(std::span<const fs::path> entries, const fs::path& from) {
  for (const fs::path& entry : entries) {
    // Takes the error as a code, so that one entry that won't move doesn't keep the others from
    // going back.
    std::error_code error;
    fs::rename(from / entry.filename(), entry, error);
    if (error) {
      LOG.error("could not move {} back from {}: {}; the next start moves the rest after it", entry.string(),
                from.string(), error.message());
    }
  }
}

/// Returns false if one can't be moved. Those before it are moved back then.
bool move_into(std::span<const fs::path> entries, const fs::path& new_folder) {
  for (std::size_t i = 0; i < entries.size(); ++i) {
    try {
      fs::rename(entries[i], new_folder / entries[i].filename());
    } catch (const fs::filesystem_error&) {
      LOG.because(std::current_exception())
          .warning("could not move {} into {}; trying again at the next start", entries[i].string(),
                   new_folder.string());
      // Only the entries before the failed one have moved. If the third fails, `i` is 2 and the
      // first two go back; if the first fails, there are none.
      move_back(entries.first(i), new_folder);
      return false;
    }
  }
  return true;
}

std::size_t move_folder(const fs::path& old_folder, const fs::path& new_folder, const CorePaths& paths) {
  const std::vector<fs::path> entries = entries_of(old_folder);
  if (!fs::exists(new_folder)) {
    // Must come before the rename, which doesn't create a missing parent folder.
    paths.home_dir(EDITOR_PLUGIN);  // makes it
    fs::rename(old_folder, new_folder);
    return entries.size();
  }
  std::vector<std::string> existing_names;
  // Looks at all names before anything moves, since a rename would silently replace an existing
  // file. If the old folder holds "a" and "b" and the new one holds "b", both stay and the result
  // is 0.
  for (const fs::path& entry : entries) {
    if (is_taken(new_folder / entry.filename())) {
      existing_names.push_back(entry.filename().string());
    }
  }
  if (!existing_names.empty()) {
    LOG.warning("{} stays where it is: {} already holds {}; nothing is merged or overwritten", old_folder.string(),
                new_folder.string(), fmt::to_string(fmt::join(existing_names, ", ")));
    return 0;
  }
  if (!move_into(entries, new_folder)) {
    return 0;
  }
  std::error_code ignored;  // an empty folder, which the next start removes
  // Removes only an empty folder, so an entry that was added meanwhile isn't lost.
  fs::remove(old_folder, ignored);
  return entries.size();
}

}  // namespace

std::size_t move_editor_folders(const CorePaths& paths) {
  std::size_t moved = 0;
  for (const std::string_view name : EDITOR_FOLDERS) {
    const fs::path old_folder = paths.install_dir / name;
    const fs::path new_folder = paths.plugin_data_dir() / EDITOR_PLUGIN / name;
    // Caught for each folder by itself, so trouble with one doesn't keep the other from moving.
    try {
      // After a successful move the old folder is gone, so later starts count 0 here and do
      // nothing.
      moved += fs::is_directory(old_folder) ? move_folder(old_folder, new_folder, paths) : 0;
    } catch (const fs::filesystem_error&) {
      LOG.because(std::current_exception())
          .warning("could not move {} to {}; trying again at the next start", old_folder.string(), new_folder.string());
    }
  }
  if (moved > 0) {
    LOG.info("moved {} entr(ies) of the recipe editor's folders into {}", moved, paths.plugin_data_dir().string());
  }
  return moved;
}

}  // namespace qv_core::plugins
