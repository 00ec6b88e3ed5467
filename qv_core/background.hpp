#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>

#include "qv_core/loop/task.hpp"
#include "qv_core/loop/task_group.hpp"
#include "qv_sdk/clock.hpp"

/// What runs for as long as the core does, and how it is stopped so that the core always ends.
namespace qv_core {

inline constexpr std::chrono::milliseconds RECANCEL(100);
inline constexpr std::chrono::seconds CEILING(15);

/// Cancels again and again, since work may swallow one request, until the task is gone; then fails as the task did.
/// One that is still there after `ceiling`, in real time, is left behind with a warning.
awaitable<void> stop_background(loop::Task& task, loop::Duration ceiling = CEILING);
awaitable<void> stop_background(loop::TaskGroup& tasks, loop::Duration ceiling = CEILING);

/// A rhythm of turns and sleeps. It never ends on an error: a turn that fails is logged, and the next one comes.
class BackgroundLoop {
 public:
  static constexpr double SLEEP_AFTER_FAILURE = 60.0;

  /// Does what is due, and answers with the seconds until the next turn.
  using Turn = std::function<awaitable<double>()>;

  BackgroundLoop(std::string name, qv_sdk::Clock& clock, Turn turn)
      : name_(std::move(name)), clock_(clock), turn_(std::move(turn)) {}

  /// The first turn follows on the loop. Does nothing when it has been started already.
  void start(const loop::Executor& executor);

  /// Ends the present sleep, or else the next one as it begins.
  void wake();

  awaitable<void> stop();

 private:
  awaitable<void> beat();
  awaitable<void> until_woken();

  std::string name_;
  qv_sdk::Clock& clock_;
  Turn turn_;
  bool woken_ = false;
  loop::Condition waking_;
  std::optional<loop::Task> task_;
};

}  // namespace qv_core
