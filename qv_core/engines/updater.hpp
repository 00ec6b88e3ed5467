#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "qv_core/engines/update.hpp"
#include "qv_sdk/loop/background.hpp"

namespace qv_core::engines {

/// Updates the engines of each plug-in once a day, one after the other. Belongs to the loop's thread.
class EngineUpdater {
 public:
  struct Services {
    EngineStore& store;
    std::function<Manifests()> manifests;  ///< returns those of the plug-ins that are installed now
    std::function<bool()> enabled;         ///< the person's setting for automatic updates
    std::function<awaitable<void>(Engine, std::filesystem::path plugin_dir, qv_sdk::text::Instant now)> update;
    std::function<qv_sdk::text::Instant()> now;
    loop::Executor executor;
    qv_sdk::Clock& clock;
  };

  explicit EngineUpdater(Services services);

  /// Begins the daily checks. What is due is checked at once, if `enabled`.
  void start() { daily_check_.start(services_.executor); }

  /// Call this when the setting or the plug-ins have changed: it looks at once for what is due.
  void wake() { daily_check_.wake(); }

  awaitable<void> stop() { return daily_check_.stop(); }

 private:
  awaitable<ClockSeconds> check_if_due();
  awaitable<void> check_what_is_due();
  awaitable<void> check(const qv_sdk::Manifest& manifest);
  Manifests manifests_with_engines() const;
  std::shared_ptr<const qv_sdk::Manifest> first_due() const;
  std::optional<RealSeconds> time_until_due(std::string_view plugin_id) const;
  RealSeconds time_until_next_due() const;

  Services services_;
  std::map<std::string, qv_sdk::text::Instant, std::less<>> unsaved_checks_;  ///< those the store couldn't write
  loop::PeriodicTask daily_check_;
};

}  // namespace qv_core::engines
