#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "qv_core/catalog/install.hpp"
#include "qv_core/catalog/local_catalog.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/lock.hpp"

namespace qv_core::catalog {

/// Installs the recipes that a person or a plug-in asks for. Once a day it also asks the service for the index, brings
/// what is installed up to date, and removes what the index has dropped. An index that doesn't come, or that nobody
/// trusted has signed, changes nothing.
///
/// Belongs to the loop's thread.
class CatalogUpdater {
 public:
  using Plugins = std::set<std::string>;

  struct Surroundings {
    LocalCatalog local;
    Sources sources;
    std::function<bool()> enabled;                ///< the person's switch for what happens by itself
    std::function<void(const Plugins&)> changed;  ///< hears whose recipes are others now
    loop::Executor executor;
    qv_sdk::Clock& clock;
  };

  explicit CatalogUpdater(Surroundings core);

  /// Call it before the first request. The service is asked right afterwards, if the switch is on.
  void start();

  /// For a switch that may have been turned.
  void wake() { rhythm_.wake(); }

  awaitable<void> stop();

  /// Returns once the recipe is in place, in the version of the last index or a newer one. Throws InstallRefused. What
  /// has begun goes on when its caller leaves.
  awaitable<void> install(std::string plugin_id, std::string entry);

  /// What is known of the catalogue, without asking anybody.
  awaitable<qv_sdk::text::JsonObject> status() const;

  /// As `LocalCatalog::fix_for`.
  awaitable<qv_sdk::text::Json> fix_for(std::string plugin_id, std::string entry, std::int64_t version) const;

 private:
  using Turn = std::unique_ptr<loop::Lock::Turn>;

  awaitable<void> begin();
  awaitable<ClockSeconds> beat();
  ClockSeconds due_in() const;

  awaitable<void> check(Plugins& changed);
  awaitable<std::shared_ptr<const Index>> ask_for_index();
  awaitable<std::vector<CatalogStore::Key>> withdraw_by(std::shared_ptr<const Index> index, Plugins& changed);

  awaitable<Turn> next_turn();
  awaitable<void> bring_in(Turn turn, CatalogStore::Key key);
  awaitable<bool> bring(Turn turn, CatalogStore::Key key);
  void announce(const Plugins& changed) const;

  const Surroundings core_;
  std::optional<bool> is_reachable_;        ///< as the last check has shown
  std::optional<ClockSeconds> last_check_;  ///< when it began
  loop::Lock lock_;                         ///< for all that changes the folder, and never while the index is awaited
  loop::TaskGroup tasks_;
  loop::BackgroundLoop rhythm_;
};

}  // namespace qv_core::catalog
