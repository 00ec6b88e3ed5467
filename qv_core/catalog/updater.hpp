#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "qv_core/catalog/install.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/text/dates.hpp"

namespace qv_core::catalog {

/// Installs the recipes that a person or a plug-in asks for. Once a day, it also fetches the index from the service,
/// updates what is installed, and removes what the index no longer lists. An index that can't be fetched, or that no
/// trusted key has signed, changes nothing.
///
/// Belongs to the loop's thread.
class CatalogUpdater {
 public:
  using Plugins = std::set<std::string>;

  struct Services {
    std::shared_ptr<LocalCatalog> local;
    InstallServices sources;
    std::function<bool()> enabled;                ///< the person's setting for automatic updates
    std::function<void(const Plugins&)> changed;  ///< is called with the plug-ins whose recipes have changed
    std::function<qv_sdk::text::Instant()> now;
    loop::Executor executor;
    qv_sdk::Clock& clock;
  };

  explicit CatalogUpdater(Services services);

  /// Prepares the local catalogue, for which `install` waits, and begins the daily checks. The first follows at once,
  /// if `enabled`. A build without a catalogue key never checks.
  void start();

  /// Call this when the result of `enabled` may have changed.
  void wake() { daily_check_.wake(); }

  awaitable<void> stop();

  /// Returns once the recipe is installed, in the version of the last index or a newer one. Throws InstallRefused.
  /// Callers that ask for the same recipe meanwhile wait for the same install, which goes on if they are cancelled.
  awaitable<void> install(std::string plugin_id, std::string entry);

  /// Returns what is known of the catalogue, without a request to the service.
  awaitable<qv_sdk::text::JsonObject> status() const;

  /// See `LocalCatalog::fix_for`.
  awaitable<qv_sdk::text::Json> fix_for(std::string plugin_id, std::string entry, std::int64_t version) const;

 private:
  struct Install;
  struct CheckTime {
    qv_sdk::text::Instant wall_time;
    ClockSeconds loop_time;  ///< the same moment on the loop's clock
  };

  awaitable<void> prepare();
  awaitable<ClockSeconds> check_if_due();
  RealSeconds time_until_due() const;
  awaitable<void> check();
  awaitable<void> run_install(LocalCatalog::Key key, std::shared_ptr<Install> install);
  awaitable<void> fetch_and_install(LocalCatalog::Key key);
  void publish_change(const Plugins& changed) const;

  const Services services_;
  bool is_prepared_ = false;
  loop::Condition when_prepared_;
  std::optional<bool> is_reachable_;  ///< in the last check, once its result is stored; empty before the first
  std::optional<CheckTime> last_check_;
  std::map<LocalCatalog::Key, std::shared_ptr<Install>> installs_;  ///< those under way
  loop::TaskGroup tasks_;
  loop::PeriodicTask daily_check_;
};

}  // namespace qv_core::catalog
