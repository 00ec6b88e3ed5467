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

/// Installs the recipes that a person or a plug-in asks for. Once a day it also asks the service for the index, brings
/// what is installed up to date, and removes what the index has dropped. An index that doesn't come, or that nobody
/// trusted has signed, changes nothing.
///
/// Belongs to the loop's thread.
class CatalogUpdater {
 public:
  using Plugins = std::set<std::string>;

  struct Services {
    std::shared_ptr<LocalCatalog> local;
    Sources sources;
    std::function<bool()> enabled;                ///< the person's switch for what happens by itself
    std::function<void(const Plugins&)> changed;  ///< hears whose recipes are others now
    std::function<qv_sdk::text::Instant()> now;
    loop::Executor executor;
    qv_sdk::Clock& clock;
  };

  explicit CatalogUpdater(Services core);

  /// The service is asked right afterwards, if the switch is on.
  void start();

  /// For a switch that may have been turned.
  void wake() { rhythm_.wake(); }

  awaitable<void> stop();

  /// Returns once the recipe is in place, in the version of the last index or a newer one. Throws InstallRefused. All
  /// who ask for the same one meanwhile wait for the same install, which goes on when they leave.
  awaitable<void> install(std::string plugin_id, std::string entry);

  /// What is known of the catalogue, without asking anybody.
  awaitable<qv_sdk::text::JsonObject> status() const;

  /// As `LocalCatalog::fix_for`.
  awaitable<qv_sdk::text::Json> fix_for(std::string plugin_id, std::string entry, std::int64_t version) const;

 private:
  struct Install;
  struct CheckTime {
    qv_sdk::text::Instant began;
    ClockSeconds awake;  ///< the same moment on the loop's clock
  };

  awaitable<void> begin();
  awaitable<ClockSeconds> beat();
  RealSeconds due_in() const;
  awaitable<void> check();
  awaitable<void> carry_out(LocalCatalog::Key key, std::shared_ptr<Install> install);
  awaitable<void> bring(LocalCatalog::Key key);
  void announce(const Plugins& changed) const;

  const Services core_;
  bool has_begun_ = false;
  loop::Condition beginning_;
  std::optional<bool> is_reachable_;  ///< as the last check has shown
  std::optional<CheckTime> last_check_;
  std::map<LocalCatalog::Key, std::shared_ptr<Install>> installs_;  ///< that are under way
  loop::TaskGroup tasks_;
  loop::BackgroundLoop rhythm_;
};

}  // namespace qv_core::catalog
