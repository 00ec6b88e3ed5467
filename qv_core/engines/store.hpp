#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/engines/leases.hpp"
#include "qv_core/engines/pack.hpp"
#include "qv_core/engines/state.hpp"
#include "qv_sdk/manifest.hpp"
#include "qv_sdk/support/claims.hpp"
#include "qv_sdk/text/dates.hpp"

namespace qv_core::engines {

/// The store's folder, in the installation's.
inline constexpr std::string_view ENGINES_DIR = "engines";

using Manifests = std::vector<std::shared_ptr<const qv_sdk::Manifest>>;

/// The folder "engines" of an installation: for each plug-in the fresher copies of its engines, and a file that says
/// which of them are in use. It knows neither the network nor Python.
///
/// A copy is only ever switched on, never written into, and its folder goes when no state names it and no worker runs
/// on it: a worker imports parts of an engine for as long as it lives.
///
/// Belongs to the loop's thread. What it does there is short, and uninterrupted; folders that may be large are removed
/// later.
class EngineStore final : public Leases {
 public:
  /// Gets what waits for the disk and nobody waits for.
  using Later = std::function<void(std::function<void()>)>;

  /// Is told of a plug-in whose engines have changed.
  using Changed = std::function<void(const std::string& plugin_id)>;

  EngineStore(std::filesystem::path root, Later later, Changed changed)
      : root_(std::move(root)), later_(std::move(later)), changed_(std::move(changed)) {}

  /// Throws UnreadableState, as do all the changes below. Those throw a std::filesystem::filesystem_error for what
  /// can't be written, too, and nothing has changed then.
  PluginState read(std::string_view plugin_id) const { return read_state(plugin_dir(plugin_id)); }

  /// The copies in use. A plug-in that declares no engine costs no look at the disk, and one whose state doesn't read
  /// runs on what it ships.
  std::vector<std::filesystem::path> archives(const qv_sdk::Manifest& manifest) const;

  /// What a worker would get besides a new copy of this package.
  std::vector<std::filesystem::path> archives_beside(std::string_view plugin_id, std::string_view package) const;

  /// Names these copies to a worker, and keeps them while it runs.
  Lease lease(const qv_sdk::Manifest& manifest) override;

  /// What one install may write, all in the plug-in's folder. Nothing of it is there yet, and while this exists it
  /// isn't swept.
  struct InstallFiles {
    std::filesystem::path copy;  ///< the folder
    std::filesystem::path wheel;
    std::filesystem::path request;
    std::vector<qv_sdk::Claims<>::Claim> claims;
  };
  InstallFiles begin_install(std::string_view plugin_id);

  /// Workers get this copy from now on. It was tried out beside those that are in use.
  void activate(const std::string& plugin_id, std::string_view package, ActiveCopy copy);

  /// Workers get what the plug-in ships from now on, also of the packages whose copies were tried out beside this one.
  void deactivate(const std::string& plugin_id, std::string_view package, std::string_view why);

  /// Remembers that a version isn't to be fetched again while the plug-in ships the same one, and while workers get the
  /// same version of the package that it doesn't get along with.
  void reject(std::string_view plugin_id, std::string_view package, std::string_view version, const Refusal& refusal,
              qv_sdk::text::Instant now);

  void note_check(std::string_view plugin_id, qv_sdk::text::Instant now);

  /// Gives up a folder that no state names.
  void discard(const std::filesystem::path& folder);

  /// Brings the store in line with the plug-ins that are installed now, in the folder `plugins`. One that isn't among
  /// them keeps its copies while its folder is there: its manifest may be just being written. A trouble with one of
  /// them is logged, and costs the others nothing.
  void settle(const Manifests& manifests, const std::filesystem::path& plugins);

  /// How often that has been done. What has begun before the last time was about plug-ins that may be others now.
  std::uint64_t settlings() const { return settlings_; }

 private:
  std::filesystem::path plugin_dir(std::string_view plugin_id) const { return root_ / plugin_id; }
  std::filesystem::path archive_of(std::string_view plugin_id, const ActiveCopy& copy) const;
  std::vector<std::filesystem::path> archives_in(PluginState state, std::string_view plugin_id) const;
  bool has_archive(std::string_view plugin_id, const ActiveCopy& copy) const;
  bool is_held(const std::filesystem::path& folder) const { return held_->contains(folder); }
  bool is_held_inside(const std::filesystem::path& folder) const;
  void settle_plugin(const qv_sdk::Manifest& manifest);
  void remove_all_but(const std::set<std::string>& plugin_ids);
  std::string why_stale(std::string_view plugin_id, const ActiveCopy& copy, const qv_sdk::text::Json& floor) const;
  void sweep(std::string_view plugin_id, const PluginState& state);
  void write(std::string_view plugin_id, const PluginState& state);
  void remove_folder(const std::filesystem::path& folder);

  using Held = std::map<std::filesystem::path, int>;

  std::filesystem::path root_;
  Later later_;
  Changed changed_;
  std::shared_ptr<Held> held_ =
      std::make_shared<Held>();  ///< how many leases each copy has; they may outlast the store
  std::uint64_t settlings_ = 0;
  qv_sdk::Claims<> installing_;  ///< paths
};

}  // namespace qv_core::engines
