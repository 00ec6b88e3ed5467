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
#include "qv_sdk/loop/pool.hpp"
#include "qv_sdk/manifest.hpp"

/// What the core knows of its plug-ins from their manifests alone. No line of theirs is run, so one that lacks its
/// runtime is listed all the same, and a person can be told what to install. Nothing is ranked.
namespace qv_core::plugins {

/// Cheap to copy, and a copy stays as it is through a reload: a run keeps the manifest that it was started with.
struct InstalledPlugin {
  std::shared_ptr<const qv_sdk::Manifest> manifest;
  std::vector<Unmet> unmet{};

  const std::string& id() const { return manifest->id; }
  bool compatible() const { return manifest->protocol == qv_sdk::PROTOCOL_VERSION; }
  bool usable() const { return compatible() && unmet.empty(); }
};

/// A folder that has a manifest which doesn't load.
struct BrokenPlugin {
  std::filesystem::path directory;
  std::string error;
};

/// Each in the order of the folders' names.
struct Discovery {
  std::vector<InstalledPlugin> installed;
  std::vector<BrokenPlugin> broken;
};

/// Reads the folders directly under `root`, and checks no requirement. What can't be looked into, be it the root, is a
/// warning, and stays as it was `earlier`: a share that is away for a moment hasn't uninstalled anything.
Discovery discover_plugins(const std::filesystem::path& root, const Discovery& earlier = {});

/// Whether one of the plug-in's masks covers what a person typed, or the host in it, in any case of letters. That may
/// be generous, since the plug-in itself is asked next.
bool claims(const qv_sdk::Manifest& manifest, std::string_view source);

/// Belongs to the loop's thread. The disk is never watched: it is read at the start, and when somebody asks.
class PluginRegistry {
 public:
  /// Gives a plug-in's installation-wide values, with which its requirements are checked. Called on the loop's thread.
  using GlobalValues = std::function<qv_sdk::text::JsonObject(const qv_sdk::Manifest&)>;

  /// Reads at once, on the caller's thread.
  PluginRegistry(std::filesystem::path root, loop::Pool& pool, GlobalValues values);

  /// Reads and checks it all again in the pool, and then takes the result in one step. Of several reloads at once, the
  /// one that began last has the last word.
  awaitable<void> reload();

  std::vector<InstalledPlugin> installed() const { return found_.installed; }
  std::vector<BrokenPlugin> broken() const { return found_.broken; }

  /// Usable or not.
  std::optional<InstalledPlugin> find(std::string_view plugin_id) const;

  /// All that claim it, usable or not.
  std::vector<InstalledPlugin> candidates_for(std::string_view source) const;

 private:
  std::vector<qv_sdk::text::JsonObject> values_for(const Discovery& found) const;

  std::filesystem::path root_;
  loop::Pool& pool_;
  GlobalValues values_;
  Discovery found_;
  std::uint64_t reloads_begun_ = 0;
  std::uint64_t reload_taken_ = 0;
};

}  // namespace qv_core::plugins
