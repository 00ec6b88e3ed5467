/*
 * Manages the engine copies in each plug-in's folder: it chooses archives for workers, counts
 * their leases, records installations and refusals, and clears away what nothing uses. A change
 * reads the state file, alters the state in memory and writes it back; where the set of active
 * copies changes, `changed_` and a sweep follow. The sweep spares folders that are active, leased
 * or claimed by an installation. Removal is a rename to a trash name, with the deletion left to
 * the background. `settle` brings stored states in line with the current manifests, and also notes
 * the plug-in versions that `reject` records.
 */
#include "qv_core/engines/store.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_core/engines/declaration.hpp"
#include "qv_core/isotime.hpp"
#include "qv_core/support/folders.hpp"
#include "qv_core/support/secrets.hpp"
#include "qv_sdk/packaging/version.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::engines {
namespace {

namespace fs = std::filesystem;
using qv_sdk::Manifest;
using qv_sdk::packaging::Version;
using qv_sdk::text::Json;
using qv_sdk::text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.engines.store");

// Files and folders with these prefixes are of no use to a later launch.
constexpr std::string_view DOWNLOAD_PREFIX = ".download-";
constexpr std::string_view REQUEST_PREFIX = ".request-";
constexpr std::string_view TRASH_PREFIX = ".trash-";

constexpr std::size_t NAME_BYTES = 4;

bool begins_with(const fs::path& path, std::string_view prefix) { return path.filename().string().starts_with(prefix); }

/// Returns whether a file is of no use any more. One such is what a launch has left that was killed while it replaced
/// the state.
bool is_left_over(const fs::path& file) {
  // The dot after the state file's name matters: "state.json.x.part" matches, while "state.json"
  // itself doesn't.
  return begins_with(file, DOWNLOAD_PREFIX) || begins_with(file, REQUEST_PREFIX) ||
         (begins_with(file, std::string(STATE_FILE) + ".") && file.extension() == ".part");
}

/// Until its bytes are on the disk, a power cut can leave the file empty, and an empty state can never be read again.
void flush(const fs::path& file) {
  try {
    qv_sdk::platform::File(file, qv_sdk::platform::File::Use::READ).flush();
  } catch (const fs::filesystem_error& error) {
    LOG.debug("{} may not outlast a power cut: {}", file.string(), error.what());
  }
}

void remove_tree(const fs::path& path) {
  // A failure is only logged. What remains keeps its trash prefix, by which a later sweep finds it
  // again.
  std::error_code error;
  fs::remove_all(path, error);
  if (error) {
    LOG.info("{} stays until the next sweep: {}", path.string(), error.message());
  }
}

}  // namespace

// The parent of this path is the copy's folder, which is the key of the lease counts, and the
// parent of that is the plug-in's folder. `lease`, `has_leased_copy` and `sweep` build on this
// layout.
fs::path EngineStore::archive_of(std::string_view plugin_id, const ActiveCopy& copy) const {
  return plugin_dir(plugin_id) / copy.folder / ARCHIVE_NAME;
}

std::vector<fs::path> EngineStore::archives(const Manifest& manifest, const std::vector<fs::path>& excluded) const {
  if (manifest.engine_updates.empty()) {
    return {};
  }
  // An unreadable state must not keep a worker from starting, so it gets no archives here.
  // `archives_beside` lets the same exception through to its caller.
  try {
    return archives_in(read(manifest.id), manifest.id, excluded);
  } catch (const UnreadableState& error) {
    LOG.debug("{} runs on the engines that it ships: {}", manifest.id, error.what());
    return {};
  }
}

std::vector<fs::path> EngineStore::archives_beside(std::string_view plugin_id, std::string_view package) const {
  PluginState state = read(plugin_id);
  // A plain erase rather than `retire`, so copies that were tried out beside this package stay in
  // the list. The state is a local one and isn't written.
  state.active.erase(package);
  return archives_in(std::move(state), plugin_id, {});
}

/// Returns the archives in use, but for those that are gone or in `excluded`, and what was tried out beside them.
std::vector<fs::path> EngineStore::archives_in(PluginState state, std::string_view plugin_id,
                                               const std::vector<fs::path>& excluded) const {
  // Collected first, since `retire` erases from the map. It also drops dependents, so one missing
  // archive can shorten the result by several. `state` is a parameter by value, which leaves the
  // stored state as it was.
  std::vector<std::string> excluded_packages;
  for (const auto& [package, copy] : state.active) {
    if (!has_archive(plugin_id, copy) || std::ranges::count(excluded, archive_of(plugin_id, copy)) > 0) {
      excluded_packages.push_back(package);
    }
  }
  for (const std::string& package : excluded_packages) {
    retire(state, package, "it isn't to be used");
  }
  std::vector<fs::path> found;
  for (const auto& [package, copy] : state.active) {
    found.push_back(archive_of(plugin_id, copy));
  }
  return found;
}

bool EngineStore::has_archive(std::string_view plugin_id, const ActiveCopy& copy) const {
  // With the error code, a path that can't be examined counts as having no archive, rather than
  // throwing.
  std::error_code unknown;
  return fs::is_regular_file(archive_of(plugin_id, copy), unknown);
}

Lease EngineStore::lease(const Manifest& manifest, const std::vector<fs::path>& excluded) {
  const std::vector<fs::path> copies = archives(manifest, excluded);
  if (copies.empty()) {
    return Lease();
  }
  for (const fs::path& archive : copies) {
    ++(*lease_counts_)[archive.parent_path()];
  }
  // Captures the pointer to the counts and not `this`. With two leases on a folder, its count goes
  // from 2 to 1 to 0, and the entry is erased at 0, because `has_leased_copy` takes the mere
  // presence of an entry for a lease. Running this twice for one lease would upset the count;
  // `Lease::release` prevents that.
  const auto release = [counts = lease_counts_, copies] {
    for (const fs::path& archive : copies) {
      if (--(*counts)[archive.parent_path()] == 0) {
        counts->erase(archive.parent_path());
      }
    }
  };
  // The last archive is the newest, as `state.active` is kept in the order of installation.
  return Lease(engine_paths_environment(copies), release, copies.back());
}

void EngineStore::refuse(const Manifest& manifest, const fs::path& archive, std::string_view reason) {
  try {
    // A snapshot: `reject` and `deactivate` each read and write the file themselves, so the loop's
    // map doesn't change under it.
    const PluginState state = read(manifest.id);
    for (const auto& [package, copy] : state.active) {
      if (archive_of(manifest.id, copy) == archive) {
        // In this order, since `reject` notes what was beside the copy.
        reject(manifest.id, package, copy.version, {.kind = "import", .reason = std::string(reason)}, utc_now());
        deactivate(manifest.id, package, "the plugin doesn't start with it");
        ++revision_;  // another engine may just be being tried out beside this copy
      }
    }
  } catch (const std::runtime_error& error) {  // the state can't be read or written
    LOG.warning("Engines of {} are left as they are: {}", manifest.id, error.what());
  }
}

EngineStore::InstallFiles EngineStore::begin_install(std::string_view plugin_id) {
  const fs::path folder = plugin_dir(plugin_id);
  std::string name;
  do {
    name = random_hex(NAME_BYTES);
  } while (is_taken(folder / name));
  InstallFiles files{.copy = folder / name,
                     .wheel = folder / fmt::format("{}{}.whl", DOWNLOAD_PREFIX, name),
                     .request = folder / fmt::format("{}{}.json", REQUEST_PREFIX, name),
                     .claims = {}};
  // Claimed here, before the paths are handed out, because `sweep` would otherwise take a
  // half-made copy or a download for something left over. It skips the paths that `installing_`
  // has.
  for (const fs::path& path : {files.copy, files.wheel, files.request}) {
    files.claims.push_back(installing_.try_claim(path.string()));
  }
  return files;
}

void EngineStore::activate(const std::string& plugin_id, std::string_view package, ActiveCopy copy) {
  PluginState state = read(plugin_id);
  const ActiveCopy* const before = state.active.find(package);
  // `before` points into the map and is invalid after the erase below, and `copy` is moved from,
  // so the texts for the log are made in advance.
  const std::string suffix = before == nullptr ? "" : fmt::format(" (was {})", before->version);
  const std::string version = copy.version;
  // Records what the new copy was tried out with. If a is active when b is activated, b gets "a"
  // in `beside`, and retiring a later takes b out too.
  for (const auto& [other, in_use] : state.active) {
    if (other != package) {
      copy.beside.push_back(other);
    }
  }
  state.active.erase(package);  // or the new copy would keep the old one's position in the order
  state.active.set(package, std::move(copy));
  // Must come before the sweep: the previous copy's folder may go only once the file no longer
  // names it. If writing throws, nothing has been removed.
  write(plugin_id, state);
  LOG.info("Engine {} of {}: {} is in use{}", package, plugin_id, version, suffix);
  changed_(plugin_id);
  sweep(plugin_id, state);
}

void EngineStore::deactivate(const std::string& plugin_id, std::string_view package, std::string_view reason) {
  PluginState state = read(plugin_id);
  const std::vector<RetiredCopy> retired = retire(state, std::string(package), std::string(reason));
  // Without an active copy nothing is written, and `changed_` isn't called.
  if (retired.empty()) {
    return;
  }
  state.checked_at.reset();  // the index may offer something between this version and the shipped one
  write(plugin_id, state);
  for (const RetiredCopy& copy : retired) {
    LOG.warning("Engine {} of {}: {} is no longer used, {}", copy.package, plugin_id, copy.version, copy.reason);
  }
  changed_(plugin_id);
  sweep(plugin_id, state);
}

void EngineStore::reject(std::string_view plugin_id, std::string_view package, std::string_view version,
                         const Refusal& refusal, qv_sdk::text::Instant now) {
  PluginState state = read(plugin_id);
  // Takes the package's earlier refusals out, to put them back with this one added. A second
  // refusal of the same version replaces the first.
  auto versions = qv_sdk::text::or_empty<JsonObject>(state.rejected.move_out(package));
  versions.set(version, JsonObject{{"kind", refusal.kind},
                                   {"reason", refusal.reason},
                                   {"at", utc_stamp(now)},
                                   {"other", refusal.other},
                                   {"beside", versions_beside(state, package)}});
  state.rejected.set(package, std::move(versions));
  // `settle_plugin` fills this map, so it has to run for the plug-in first. It compares the
  // recorded version with the manifest's, and drops the refusals if they differ.
  state.plugin_version = plugin_versions_[std::string(plugin_id)];
  write(plugin_id, state);
  LOG.info("Engine {} of {}: {} is not taken ({}): {}", package, plugin_id, version, refusal.kind, refusal.reason);
}

void EngineStore::note_check(std::string_view plugin_id, qv_sdk::text::Instant now) {
  PluginState state = read(plugin_id);
  state.checked_at = utc_stamp(now);
  write(plugin_id, state);
}

void EngineStore::discard(const fs::path& folder) {
  std::error_code unknown;
  if (fs::is_directory(folder, unknown)) {
    remove_folder(folder);
  }
}

void EngineStore::settle(const Manifests& manifests, const fs::path& plugins) {
  ++revision_;
  try {
    // Starts from every folder in `plugins`, so a plug-in that is there but has no manifest in the
    // list keeps its copies. The manifests then correct the set: those without engine updates drop
    // out, and those with them are added wherever they come from. If listing throws, nothing is
    // removed.
    std::set<std::string> kept_ids;
    for (const fs::path& folder : entries_of(plugins)) {
      kept_ids.insert(folder.filename());
    }
    for (const auto& manifest : manifests) {
      if (manifest->engine_updates.empty()) {
        kept_ids.erase(manifest->id);
      } else {
        kept_ids.insert(manifest->id);
      }
    }
    remove_all_but(kept_ids);
  } catch (const fs::filesystem_error& error) {
    LOG.warning("Engines of removed plugins stay until the next start: {}", error.what());
  }
  for (const auto& manifest : manifests) {
    // Each plug-in has its own handler, so that one bad state file doesn't stop the others from
    // being settled.
    try {
      if (!manifest->engine_updates.empty()) {
        settle_plugin(*manifest);
      }
    } catch (const std::runtime_error& error) {  // the state can't be read or written
      LOG.warning("Engines of {} are left as they are: {}", manifest->id, error.what());
    }
  }
}

void EngineStore::remove_all_but(const std::set<std::string>& plugin_ids) {
  for (const fs::path& folder : entries_of(root_)) {
    const std::string plugin_id = folder.filename().string();
    std::error_code unknown;
    if (!fs::is_directory(folder, unknown)) {
      continue;
    }
    // Trash is tested first, since its prefix also begins with a dot; other folders with a leading
    // dot are left alone. A single leased copy keeps the plug-in's whole folder.
    if (begins_with(folder, TRASH_PREFIX)) {
      run_in_background_([folder] { remove_tree(folder); });
    } else if (!begins_with(folder, ".") && !plugin_ids.contains(plugin_id) && !has_leased_copy(folder)) {
      LOG.info("Engines of {}: the plugin declares none now, its copies go", plugin_id);
      remove_folder(folder);
      changed_(plugin_id);
    }
  }
}

bool EngineStore::has_leased_copy(const fs::path& folder) const {
  return std::ranges::any_of(*lease_counts_, [&](const auto& entry) { return entry.first.parent_path() == folder; });
}

void EngineStore::settle_plugin(const Manifest& manifest) {
  PluginState state = read(manifest.id);
  plugin_versions_[manifest.id] = manifest.version;
  JsonObject floors;
  for (const Engine& engine : engines_of(manifest)) {
    floors.set(engine.package, engine.floor);
  }

  const bool is_new_release = state.plugin_version != manifest.version;
  const std::size_t rejected = state.rejected.size();
  // Walks a copy, as the body erases from the original. This has to happen before `state.floor` is
  // replaced below, because the comparison needs the old floors.
  for (const auto& [package, versions] : JsonObject(state.rejected)) {
    if (is_new_release || state.floor[package] != floors[package]) {  // it may bring what they were waiting for
      state.rejected.erase(package);
    }
  }
  std::vector<std::pair<std::string, std::string>> stale;
  for (const auto& [package, copy] : state.active) {
    if (std::string reason = stale_reason(manifest.id, copy, floors[package]); !reason.empty()) {
      stale.emplace_back(package, std::move(reason));
    }
  }
  // A stale copy may already have gone as a dependent of an earlier one; `retire` then returns
  // nothing for it.
  for (const auto& [package, reason] : stale) {
    for (const RetiredCopy& copy : retire(state, package, reason)) {
      LOG.info("Engine {} of {}: {} is no longer used, {}", copy.package, manifest.id, copy.version, copy.reason);
    }
  }
  // The loop above only erases refusals, so a smaller count is enough to show a change. An
  // unchanged state isn't written again, but the sweep below runs in either case.
  if (!stale.empty() || state.rejected.size() < rejected || !(state.floor == floors)) {
    state.floor = std::move(floors);
    write(manifest.id, state);
  }
  if (!stale.empty()) {
    changed_(manifest.id);
  }
  sweep(manifest.id, state);
}

// An empty text means that the copy may stay. The null check comes first because the floor is read
// as a text after it. An equal version is stale as well: a copy of 1.4 goes when the plug-in ships
// 1.4, and stays when it ships 1.3.
std::string EngineStore::stale_reason(std::string_view plugin_id, const ActiveCopy& copy, const Json& floor) const {
  if (floor.is_null()) {
    return "the plugin no longer declares it";
  }
  try {
    if (Version(copy.version) <= Version(floor.as<std::string>())) {
      return "the shipped engine is " + floor.as<std::string>();
    }
  } catch (const qv_sdk::packaging::InvalidVersion&) {
    return "its version does not read";
  }
  if (copy.magic != qv_sdk::shipped_python::MAGIC) {
    return "it was packed by another Python";
  }
  return has_archive(plugin_id, copy) ? "" : "its archive is gone";
}

/// Removes the copies that are neither in the state nor leased, and what earlier launches have left.
void EngineStore::sweep(std::string_view plugin_id, const PluginState& state) {
  const fs::path folder = plugin_dir(plugin_id);
  // `state` must be the current one, since a folder that it doesn't name is removed unless it is
  // leased or claimed.
  std::set<fs::path> in_use;
  for (const auto& [package, copy] : state.active) {
    in_use.insert(folder / copy.folder);
  }
  for (const fs::path& entry : entries_of(folder)) {
    if (in_use.contains(entry) || is_leased(entry) || installing_.has(entry.string())) {
      continue;
    }
    std::error_code unknown;
    // Trash is deleted as it is, without another rename. A file goes only if `is_left_over` knows
    // it, which spares the state file, whereas any other folder that gets this far is removed.
    if (begins_with(entry, TRASH_PREFIX) || (!fs::is_directory(entry, unknown) && is_left_over(entry))) {
      run_in_background_([entry] { remove_tree(entry); });
    } else if (fs::is_directory(entry, unknown)) {
      remove_folder(entry);
    }
  }
}

void EngineStore::write(std::string_view plugin_id, const PluginState& state) {
  write_state(plugin_dir(plugin_id), state);
  run_in_background_([file = plugin_dir(plugin_id) / STATE_FILE] { flush(file); });
}

/// Renames the folder and removes it later, so that its name is free at once and nobody finds half a copy under it.
void EngineStore::remove_folder(const fs::path& folder) {
  // The trash stays beside the folder, so the rename doesn't cross file systems. The random ending
  // keeps it apart from earlier trash of the same folder.
  const fs::path trash =
      folder.parent_path() / fmt::format("{}{}-{}", TRASH_PREFIX, folder.filename().string(), random_hex(NAME_BYTES));
  std::error_code error;
  fs::rename(folder, trash, error);
  if (error) {
    LOG.info("{} stays until the next sweep: {}", folder.string(), error.message());
    return;
  }
  run_in_background_([trash] { remove_tree(trash); });
}

}  // namespace qv_core::engines
