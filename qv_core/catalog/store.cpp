#include "qv_core/catalog/store.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <vector>

#include "qv_core/support/folders.hpp"
#include "qv_core/support/secrets.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace qv_core::catalog {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using text::Json;
using text::JsonArray;
using text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.catalog.store");

constexpr const char* INDEX_FILE = "index.json";
constexpr const char* STATE_FILE = "state.json";
constexpr const char* DOORS_FILE = "doors.json";

/// The folder in which recipes are assembled. It is on the same disk as the installed ones, or no folder could be moved
/// between the two.
constexpr const char* STAGING = ".staging";

// Prefixes of the names in that folder. `settle` restores a folder with `BACKUP_PREFIX`, unless the recipe has another
// one.
constexpr std::string_view NEW_PREFIX = "new";
constexpr std::string_view BACKUP_PREFIX = "old-";
constexpr std::string_view REMOVED_NAME = "gone";

constexpr std::size_t SUFFIX_BYTES = 4;
constexpr std::size_t SUFFIX_SIZE = 1 + 2 * SUFFIX_BYTES;

/// Returns null if the file doesn't exist. Returns null and logs a warning if it can't be read.
Json read(const fs::path& file) {
  try {
    return is_taken(file) ? text::read_json(qv_sdk::read_file(file)) : Json();
  } catch (const std::runtime_error& error) {
    LOG.warning("Catalogue: {} does not read: {}", file.string(), error.what());
    return {};
  }
}

void write(const fs::path& file, const JsonObject& value) {
  qv_sdk::platform::create_private_folder(file.parent_path());
  qv_sdk::replace_file(file, text::write_any_json(value, text::INDENTED));
}

/// Returns the visible folders in `folder`, without links: a person who made a link doesn't expect its target to be
/// cleared.
std::vector<fs::path> folders_in(const fs::path& folder) {
  std::vector<fs::path> folders = entries_of(folder);
  std::erase_if(folders, [](const fs::path& entry) {
    return entry.filename().string().starts_with('.') || !fs::is_directory(fs::symlink_status(entry));
  });
  return folders;
}

/// Removes what a killed core has left of files that it was replacing.
void remove_partial_files(const fs::path& folder) {
  for (const fs::path& entry : entries_of(folder)) {
    if (entry.extension() == ".part") {
      qv_sdk::platform::remove_file(entry);
    }
  }
}

}  // namespace

CatalogStore::State CatalogStore::state() const {
  const Json state = read(root_ / STATE_FILE);
  const auto text_in = [&](std::string_view name) {
    const auto* const value = state[name].get_if<std::string>();
    return value == nullptr ? std::nullopt : std::optional(*value);
  };
  const auto* const number = state["number"].get_if<std::int64_t>();
  return {.number = number == nullptr ? 0 : *number, .etag = text_in("etag"), .checked_at = text_in("checked_at")};
}

void CatalogStore::write_state(const State& state) const {
  write(root_ / STATE_FILE, {{"number", state.number}, {"etag", state.etag}, {"checked_at", state.checked_at}});
}

std::optional<std::string> CatalogStore::accepted() const {
  const fs::path file = root_ / INDEX_FILE;
  return is_taken(file) ? std::optional(qv_sdk::read_file(file)) : std::nullopt;
}

void CatalogStore::accept(std::string_view envelope, const Index& index, std::optional<std::string> etag,
                          std::optional<std::string> checked_at) const {
  std::map<std::string, JsonArray> doors;
  for (const fs::path& plugin : folders_in(root_)) {
    doors[plugin.filename()];  // a plug-in that isn't in the index any more has no entries
  }
  for (const Entry& entry : index.entries) {
    doors[entry.plugin].emplace_back(entry.door);
  }
  qv_sdk::platform::create_private_folder(root_);
  qv_sdk::replace_file(root_ / INDEX_FILE, envelope);
  for (auto& [plugin_id, entries] : doors) {
    write(root_ / plugin_id / DOORS_FILE, {{"entries", std::move(entries)}});
  }
  write_state({index.number, std::move(etag), std::move(checked_at)});  // last, since it says that all was stored
}

std::optional<std::int64_t> CatalogStore::installed_version(const Key& key) const {
  const Json entry = read(entry_dir(key) / RESERVED);
  const auto* const version = entry["version"].get_if<std::int64_t>();
  return version != nullptr && entry["requires"].is<std::string>() ? std::optional(*version) : std::nullopt;
}

std::set<CatalogStore::Key> CatalogStore::folders() const {
  std::set<Key> keys;
  for (const fs::path& plugin : folders_in(root_)) {
    for (const fs::path& entry : folders_in(plugin)) {
      keys.emplace(plugin.filename(), entry.filename());
    }
  }
  return keys;
}

/// Returns an unused path in the staging folder.
fs::path CatalogStore::unused_staging_path(std::string_view name) const {
  const fs::path staging = root_ / STAGING;
  qv_sdk::platform::create_private_folder(staging);
  return staging / fmt::format("{}-{}", name, random_hex(SUFFIX_BYTES));
}

fs::path CatalogStore::staging(std::string_view entry) const {
  fs::path folder = unused_staging_path(fmt::format("{}-{}", NEW_PREFIX, entry));
  fs::create_directory(folder);
  return folder;
}

void CatalogStore::put(const Entry& entry, const fs::path& assembled) const {
  const JsonObject record{
      {"entry", entry.entry}, {"id", entry.id},         {"version", entry.version},
      {"level", entry.level}, {"author", entry.author}, {"requires", entry.required},
  };
  qv_sdk::replace_file(assembled / RESERVED, text::write_json(record, text::INDENTED));
  const Key key(entry.plugin, entry.entry);
  qv_sdk::platform::create_private_folder(entry_dir(key).parent_path());
  swap_in(assembled, key);
  qv_sdk::platform::flush_name(entry_dir(key));
}

void CatalogStore::swap_in(const fs::path& assembled, const Key& key) const {
  const fs::path target = entry_dir(key);
  if (!is_taken(target)) {
    fs::rename(assembled, target);
    return;
  }
  if (qv_sdk::platform::exchange(assembled, target)) {
    return;
  }
  const fs::path backup = unused_staging_path(fmt::format("{}{}-{}", BACKUP_PREFIX, key.first, key.second));
  fs::rename(target, backup);
  try {
    fs::rename(assembled, target);
  } catch (const fs::filesystem_error&) {
    fs::rename(backup, target);
    throw;
  }
  remove_staging(backup);
}

void CatalogStore::remove_staging(const fs::path& folder) const {
  if (!is_taken(folder)) {
    return;
  }
  if (const std::error_code error = move_and_remove(folder)) {
    LOG.debug("{} stays until the next start: {}", folder.string(), error.message());
  }
}

void CatalogStore::remove(const Key& key) const {
  if (const std::error_code error = move_and_remove(entry_dir(key))) {
    throw fs::filesystem_error("cannot remove", entry_dir(key), error);
  }
}

/// Moves a folder away before it deletes it, so that nobody reads half of it and no start puts it back. Returns an
/// error only if it can't be moved. What can't be deleted is left to the next start.
std::error_code CatalogStore::move_and_remove(const fs::path& folder) const {
  const fs::path trash = unused_staging_path(REMOVED_NAME);
  std::error_code error;
  fs::rename(folder, trash, error);
  if (!error) {
    std::error_code ignored;
    fs::remove_all(trash, ignored);
  }
  return error;
}

void CatalogStore::settle() const {
  for (const fs::path& leftover : entries_of(root_ / STAGING)) {
    restore(leftover);
  }
  fs::remove_all(root_ / STAGING);
  remove_partial_files(root_);
  for (const fs::path& plugin : folders_in(root_)) {
    remove_partial_files(plugin);
  }
}

/// Moves the folder of a replaced recipe back, unless the recipe has another one. "old-my-site-17-0a1b2c3d" belongs to
/// entry 17 of "my-site".
void CatalogStore::restore(const fs::path& backup) const {
  const std::string name = backup.filename();
  if (!name.starts_with(BACKUP_PREFIX) || name.size() < BACKUP_PREFIX.size() + SUFFIX_SIZE) {
    return;
  }
  const std::string key = name.substr(BACKUP_PREFIX.size(), name.size() - BACKUP_PREFIX.size() - SUFFIX_SIZE);
  const std::size_t dash = key.rfind('-');
  if (dash == std::string::npos || dash == 0) {
    return;
  }
  const fs::path target = entry_dir({key.substr(0, dash), key.substr(dash + 1)});
  if (fs::is_directory(target.parent_path()) && !is_taken(target)) {
    fs::rename(backup, target);
  }
}

}  // namespace qv_core::catalog
