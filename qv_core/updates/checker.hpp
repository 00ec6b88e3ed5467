#pragma once

#include <functional>

#include "qv_core/updates/state.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/text/dates.hpp"

namespace qv_core::updates {

/// Checks once a day whether there is a newer version of the program. It only reports that, and installs nothing. The
/// day begins with the last attempt, and goes by the wall clock, since it may outlast the core.
///
/// Belongs to the loop's thread.
class UpdateChecker {
 public:
  struct Services {
    std::function<awaitable<CheckResult>(bool is_new_installation)> ask;
    std::function<bool()> enabled;  ///< the person's switch for the daily check
    std::function<void()> changed;  ///< called when another version is on offer, or none any more
    std::function<qv_sdk::text::Instant()> now;
    loop::Executor executor;
    qv_sdk::Clock& clock;
  };

  UpdateChecker(Services services, UpdateStateFile file);

  /// Starts the daily checks. The first is made at once if it is due, or if the feed has never responded. If the person
  /// turns the switch on later, that is noticed within the hour.
  void start() { daily_check_.start(services_.executor); }
  awaitable<void> stop();

  /// Checks now, whatever the switch says. Callers that come meanwhile wait for the same check, which goes on if they
  /// are cancelled.
  awaitable<void> check_now();

  /// Returns what is known, in the one form in which the interface gets it.
  qv_sdk::text::JsonObject status() const;

 private:
  awaitable<ClockSeconds> check_if_due();
  awaitable<void> check();
  RealSeconds time_until_due() const;

  const Services services_;
  UpdateStateFile file_;
  bool has_checked_once_ = false;
  loop::TaskGroup requested_check_;  ///< the check that somebody waits for
  loop::PeriodicTask daily_check_;
};

}  // namespace qv_core::updates
