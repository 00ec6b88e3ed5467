#pragma once

#include <functional>

#include "qv_core/updates/state.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/text/dates.hpp"

namespace qv_core::updates {

/// Finds out once a day whether there is a newer version of the program. It only tells: to get it is the person's
/// business. The day begins with the last attempt, by the wall clock, since it outlasts the core.
///
/// Belongs to the loop's thread.
class UpdateChecker {
 public:
  struct Services {
    std::function<awaitable<CheckResult>(bool is_new_installation)> ask;
    std::function<bool()> enabled;  ///< the person's switch for what happens by itself
    std::function<void()> changed;  ///< hears that another version is on offer now, or none any more
    std::function<qv_sdk::text::Instant()> now;
    loop::Executor executor;
    qv_sdk::Clock& clock;
  };

  UpdateChecker(Services core, UpdateStateFile file);

  /// What is due is asked at once, and so is what no feed has ever answered. A switch that is turned on later is seen
  /// within the hour.
  void start() { rhythm_.start(core_.executor); }
  awaitable<void> stop();

  /// Asks now, whatever the switch says. All who want that meanwhile wait for the same answer, which counts also when
  /// they leave.
  awaitable<void> check_now();

  /// What is known, in the one form in which the interface hears of it.
  qv_sdk::text::JsonObject status() const;

 private:
  awaitable<ClockSeconds> turn();
  awaitable<void> check();
  RealSeconds due_in() const;

  const Services core_;
  UpdateStateFile file_;
  bool has_begun_ = false;
  loop::TaskGroup wanted_;  ///< the check that somebody waits for
  loop::BackgroundLoop rhythm_;
};

}  // namespace qv_core::updates
