#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/plugins/requirements.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/thread_pool.hpp"
#include "qv_sdk/manifest.hpp"

/// Finds the installed plug-ins and reads their manifests. None of their code is run, so a plug-in that lacks its
/// runtime is listed all the same, and a person can be told what to install. Plug-ins aren't ranked.
namespace qv_core::plugins {

/// A plug-in whose manifest loads. Cheap to copy. A reload changes no copy, so a run keeps its manifest to its end.
struct InstalledPlugin {
  std::shared_ptr<const qv_sdk::Manifest> manifest;
  std::vector<Unmet> unmet{};

  const std::string& id() const { return manifest->id; }
  bool compatible() const { return manifest->protocol == qv_sdk::PROTOCOL_VERSION; }
  bool usable() const { return compatible() && unmet.empty(); }
};

/// A folder whose manifest doesn't load.
struct BrokenPlugin {
  std::filesystem::path directory;
  std::string error;
};

/// What a look at the disk has found, both in the order of the folders' names.
struct Discovery {
  std::vector<InstalledPlugin> installed;
  std::vector<BrokenPlugin> broken;
};

/// Reads the manifests in the folders directly under `root`, and checks no requirement. Blocks on the disk.
///
/// Logs a warning if `root` or one of the folders can't be read, and returns what `earlier` has of it: a share that is
/// away for a moment hasn't uninstalled anything.
Discovery discover_plugins(const std::filesystem::path& root, const Discovery& earlier = {});

/// Returns whether one of the plug-in's masks matches what a person typed, or the host in it, ignoring case. A mask may
/// match too much, since the plug-in itself is asked next.
bool claims(const qv_sdk::Manifest& manifest, std::string_view source);

/// The installed plug-ins. Belongs to the loop's thread. The disk isn't watched: see `reload`.
class PluginRegistry {
 public:
  /// Returns a plug-in's installation-wide settings, to check its requirements. Called on the loop's thread.
  using GlobalValues = std::function<qv_sdk::text::JsonObject(const qv_sdk::Manifest&)>;

  /// Reads and checks all plug-ins, and blocks the caller's thread meanwhile.
  PluginRegistry(std::filesystem::path root, loop::ThreadPool& pool, GlobalValues values);

  /// Reads and checks all plug-ins again, in the pool, and then replaces the result in one step. Of several reloads at
  /// once, the one that began last wins.
  awaitable<void> reload();

  std::vector<InstalledPlugin> installed() const { return discovery_.installed; }
  std::vector<BrokenPlugin> broken() const { return discovery_.broken; }

  /// Returns `std::nullopt` for an unknown id. The plug-in needn't be usable.
  std::optional<InstalledPlugin> find(std::string_view plugin_id) const;

  /// Returns all plug-ins that claim `source`, usable or not.
  std::vector<InstalledPlugin> candidates_for(std::string_view source) const;

 private:
  std::vector<qv_sdk::text::JsonObject> settings_of_plugins(const Discovery& found) const;

  std::filesystem::path root_;
  loop::ThreadPool& pool_;
  GlobalValues global_values_;
  Discovery discovery_;
  std::uint64_t reloads_started_ = 0;
  std::uint64_t latest_applied_reload_ = 0;
};

}  // namespace qv_core::plugins
