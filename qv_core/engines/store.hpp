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

/// The name of the store's folder in the installation.
inline constexpr std::string_view ENGINES_DIR = "engines";

using Manifests = std::vector<std::shared_ptr<const qv_sdk::Manifest>>;

/// The folder "engines" of an installation: for each plug-in the newer copies of its engines, and a file that says
/// which of them are in use. It needs neither the network nor Python.
///
/// A copy is never changed once it is in use. Its folder is removed when no state names it and no worker runs on it,
/// since a worker imports parts of an engine for as long as it lives.
///
/// Belongs to the loop's thread. Every function is short and runs uninterrupted; folders that may be large are removed
/// through `RunInBackground`.
class EngineStore final : public Leases {
 public:
  /// Runs work on another thread, since it blocks on the disk. Nobody waits for its end.
  using RunInBackground = std::function<void(std::function<void()>)>;

  /// Called with a plug-in whose engines have changed.
  using Changed = std::function<void(const std::string& plugin_id)>;

  EngineStore(std::filesystem::path root, RunInBackground run_in_background, Changed changed)
      : root_(std::move(root)), run_in_background_(std::move(run_in_background)), changed_(std::move(changed)) {}

  /// Returns a plug-in's state. Throws UnreadableState, as do the functions below that change the state, except for
  /// `settle`. Those also throw a std::filesystem::filesystem_error if it can't be written, and then nothing has
  /// changed.
  PluginState read(std::string_view plugin_id) const { return read_state(plugin_dir(plugin_id)); }

  /// Returns the copies in use, the newest last, but for those in `excluded` and what was tried out beside them.
  /// Doesn't look at the disk if the plug-in declares no engine. Returns none if the state can't be read: the plug-in
  /// then runs on what it ships.
  std::vector<std::filesystem::path> archives(const qv_sdk::Manifest& manifest,
                                              const std::vector<std::filesystem::path>& excluded = {}) const;

  /// Returns what a worker would get beside a new copy of this package.
  std::vector<std::filesystem::path> archives_beside(std::string_view plugin_id, std::string_view package) const;

  /// Returns a lease of the copies in use. They aren't removed until it is released.
  Lease lease(const qv_sdk::Manifest& manifest, const std::vector<std::filesystem::path>& excluded) override;

  /// Only logs it if the state can't be written, since the plug-in runs all the same.
  void refuse(const qv_sdk::Manifest& manifest, const std::filesystem::path& archive, std::string_view reason) override;

  /// The paths that one install may write to, all in the plug-in's folder. None of them exists yet. While this object
  /// exists, none of them is removed as a leftover.
  struct InstallFiles {
    std::filesystem::path copy;  ///< the folder of the new copy
    std::filesystem::path wheel;
    std::filesystem::path request;
    std::vector<qv_sdk::Claims<>::Claim> claims;
  };
  InstallFiles begin_install(std::string_view plugin_id);

  /// Gives workers this copy from now on. It must have been tried out beside those that are in use.
  void activate(const std::string& plugin_id, std::string_view package, ActiveCopy copy);

  /// Takes the package's copy out of use, and those that were tried out beside it. From now on, workers get what the
  /// plug-in ships of them.
  void deactivate(const std::string& plugin_id, std::string_view package, std::string_view reason);

  /// Remembers that a version isn't to be fetched again. `refused_versions` says for how long, and the plug-in's next
  /// release ends it.
  void reject(std::string_view plugin_id, std::string_view package, std::string_view version, const Refusal& refusal,
              qv_sdk::text::Instant now);

  void note_check(std::string_view plugin_id, qv_sdk::text::Instant now);

  /// Removes a copy's folder that no state names, if it exists.
  void discard(const std::filesystem::path& folder);

  /// Brings the store in line with the plug-ins that are installed now, in the folder `plugins`. A plug-in without a
  /// manifest keeps its copies while its folder is there: the manifest may just be being written. A failure with one
  /// plug-in is logged, and doesn't affect the others.
  void settle(const Manifests& manifests, const std::filesystem::path& plugins);

  /// Returns how often `settle` was called or a copy was refused. If that changes while some work is under way, the
  /// plug-ins or what their workers get may have changed too.
  std::uint64_t revision() const { return revision_; }

 private:
  std::filesystem::path plugin_dir(std::string_view plugin_id) const { return root_ / plugin_id; }
  std::filesystem::path archive_of(std::string_view plugin_id, const ActiveCopy& copy) const;
  std::vector<std::filesystem::path> archives_in(PluginState state, std::string_view plugin_id,
                                                 const std::vector<std::filesystem::path>& excluded) const;
  bool has_archive(std::string_view plugin_id, const ActiveCopy& copy) const;
  bool is_leased(const std::filesystem::path& folder) const { return lease_counts_->contains(folder); }
  bool has_leased_copy(const std::filesystem::path& folder) const;
  void settle_plugin(const qv_sdk::Manifest& manifest);
  void remove_all_but(const std::set<std::string>& plugin_ids);
  std::string stale_reason(std::string_view plugin_id, const ActiveCopy& copy, const qv_sdk::text::Json& floor) const;
  void sweep(std::string_view plugin_id, const PluginState& state);
  void write(std::string_view plugin_id, const PluginState& state);
  void remove_folder(const std::filesystem::path& folder);

  using LeaseCounts = std::map<std::filesystem::path, int>;

  std::filesystem::path root_;
  RunInBackground run_in_background_;
  Changed changed_;
  std::shared_ptr<LeaseCounts> lease_counts_ =
      std::make_shared<LeaseCounts>();  ///< how many leases each copy has; they may outlast the store
  std::uint64_t revision_ = 0;
  std::map<std::string, std::string> plugin_versions_;  ///< the plug-ins' own versions when last settled
  qv_sdk::Claims<> installing_;                         ///< paths
};

}  // namespace qv_core::engines
