/*
 * Turns the folders under the plug-in root into a `Discovery` and keeps the latest one for
 * lookups. A look at the disk has two stages: the manifests are read first, then the requirements
 * are checked against settings fetched in between. The constructor does both on the caller's
 * thread, while `reload` leaves the disk work to the pool and fetches the settings itself. Lookups
 * read `discovery_`, not the disk.
 */
#include "qv_core/plugins/registry.hpp"

#include <algorithm>

#include "qv_core/plugins/renamed.hpp"
#include "qv_core/support/folders.hpp"
#include "qv_sdk/domains.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/glob.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_core::plugins {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using qv_sdk::Manifest;
using text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.plugins.registry");

// Adds the folder to `installed` or `broken`, or to neither if it has no manifest or is
// superseded. A `filesystem_error` passes to the caller, which falls back on the earlier result;
// nothing has been added by then.
void read_folder(const fs::path& folder, Discovery& found) {
  if (!fs::is_regular_file(folder / qv_sdk::MANIFEST_NAME)) {
    return;
  }
  if (is_superseded(folder)) {
    LOG.info("skipping {}: that plugin is {} now", folder.string(), *new_id_of(folder.filename().string()));
    return;
  }
  try {
    found.installed.push_back({std::make_shared<const Manifest>(qv_sdk::load_manifest(folder))});
  } catch (const qv_sdk::ManifestError& error) {
    LOG.warning("plugin at {} did not load: {}", folder.string(), error.what());
    found.broken.push_back({folder, error.what()});
  }
}

// Matches by the path as written, so `root` has to be spelled as in the earlier look. A folder
// that is new since then has no match and is left out.
void copy_earlier(const fs::path& folder, const Discovery& earlier, Discovery& found) {
  std::ranges::copy_if(earlier.installed, std::back_inserter(found.installed),
                       [&](const InstalledPlugin& plugin) { return plugin.manifest->directory == folder; });
  std::ranges::copy_if(earlier.broken, std::back_inserter(found.broken),
                       [&](const BrokenPlugin& plugin) { return plugin.directory == folder; });
}

/// `values` has an entry for each installed plug-in.
Discovery with_unmet_requirements(Discovery found, const std::vector<JsonObject>& values) {
  for (std::size_t i = 0; i < values.size(); ++i) {
    // Overwrites what `copy_earlier` brought along, so an old `unmet` doesn't outlive a change of
    // the settings.
    found.installed[i].unmet = evaluate(*found.installed[i].manifest, values[i]);
  }
  return found;
}

}  // namespace

Discovery discover_plugins(const fs::path& root, const Discovery& earlier) {
  std::vector<fs::path> folders;
  try {
    folders = entries_of(root);
  } catch (const fs::filesystem_error& error) {
    LOG.warning("the plugins in {} can't be listed: {}", root.string(), error.code().message());
    return earlier;
  }
  Discovery found;
  for (const fs::path& folder : folders) {
    try {
      read_folder(folder, found);
    } catch (const fs::filesystem_error& error) {
      LOG.warning("{} can't be looked into: {}", folder.string(), error.code().message());
      copy_earlier(folder, earlier, found);
    }
  }
  return found;
}

bool claims(const Manifest& manifest, std::string_view source) {
  const std::string whole_source = text::lower(text::trim(source));
  const std::string host = text::lower(qv_sdk::host_as_written(text::trim(source)));
  return std::ranges::any_of(manifest.addresses, [&](std::string_view address_mask) {
    const std::string mask = text::lower(address_mask);
    // The host is tried only if there is one: a mask made of wildcards alone could match an empty
    // text.
    return text::glob_matches(mask, whole_source) || (!host.empty() && text::glob_matches(mask, host));
  });
}

PluginRegistry::PluginRegistry(fs::path root, loop::ThreadPool& pool, GlobalValues values)
    : root_(std::move(root)), pool_(pool), global_values_(std::move(values)) {
  const Discovery found = discover_plugins(root_);
  discovery_ = with_unmet_requirements(found, settings_of_plugins(found));
}

awaitable<void> PluginRegistry::reload() {
  const std::uint64_t reload_number = ++reloads_started_;
  Discovery found =
      co_await pool_.run([root = root_, earlier = discovery_] { return discover_plugins(root, earlier); });
  // The capture calls `settings_of_plugins` before the pool gets the task, so `global_values_`
  // runs on the loop's thread. The task itself holds copies and touches no member.
  found = co_await pool_.run(
      [found, values = settings_of_plugins(found)] { return with_unmet_requirements(found, values); });
  // Two reloads may finish out of order. If number 2 is applied first, number 1 finds 1 > 2 false
  // and is dropped; if number 1 finishes first, both are applied in turn.
  if (reload_number > latest_applied_reload_) {
    latest_applied_reload_ = reload_number;
    discovery_ = std::move(found);
  }
}

std::optional<InstalledPlugin> PluginRegistry::find(std::string_view plugin_id) const {
  const auto found = std::ranges::find(discovery_.installed, plugin_id, &InstalledPlugin::id);
  return found == discovery_.installed.end() ? std::nullopt : std::optional(*found);
}

std::vector<InstalledPlugin> PluginRegistry::candidates_for(std::string_view source) const {
  std::vector<InstalledPlugin> candidates;
  std::ranges::copy_if(discovery_.installed, std::back_inserter(candidates),
                       [&](const InstalledPlugin& plugin) { return claims(*plugin.manifest, source); });
  return candidates;
}

std::vector<JsonObject> PluginRegistry::settings_of_plugins(const Discovery& found) const {
  std::vector<JsonObject> values;
  values.reserve(found.installed.size());
  for (const InstalledPlugin& plugin : found.installed) {
    // Each plug-in gets an entry, even an empty one, since `with_unmet_requirements` pairs the two
    // lists by index.
    values.push_back(plugin.manifest->requirements.empty() ? JsonObject() : global_values_(*plugin.manifest));
  }
  return values;
}

}  // namespace qv_core::plugins
