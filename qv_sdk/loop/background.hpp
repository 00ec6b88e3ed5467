#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>

#include "qv_sdk/clock.hpp"
#include "qv_sdk/loop/task.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "qv_sdk/support/logger.hpp"

/// What runs for as long as its loop does, and how it is stopped so that the process always ends.
namespace qv_sdk::loop {

inline constexpr std::chrono::milliseconds RECANCEL(100);
inline constexpr std::chrono::seconds CEILING(15);

/// Cancels again and again, since work may swallow one request, until the task is gone; then fails as the task did.
/// One that is still there after `ceiling` is left behind with a warning. A group is closed first.
awaitable<void> stop_background(Task& task, RealSeconds ceiling = CEILING);
awaitable<void> stop_background(TaskGroup& tasks, RealSeconds ceiling = CEILING);

/// A rhythm of turns and sleeps. It never ends on an error: a turn that fails is logged, and the next one comes.
class BackgroundLoop {
 public:
  static constexpr ClockSeconds SLEEP_AFTER_FAILURE{60.0};

  /// Does what is due, and answers with the time until the next turn.
  using Turn = std::function<awaitable<ClockSeconds>()>;

  /// What the log says when a turn fails, in place of "a turn of <name> failed".
  struct Complaint {
    Logger log;
    const char* text;
  };

  BackgroundLoop(std::string name, Clock& clock, Turn turn, std::optional<Complaint> complaint = {})
      : name_(std::move(name)), clock_(clock), turn_(std::move(turn)), complaint_(complaint) {}

  /// The first turn follows on the loop. Does nothing when it has been started already.
  void start(const Executor& executor);

  /// Ends the present sleep, or else the next one as it begins.
  void wake();

  awaitable<void> stop();

 private:
  awaitable<void> beat();
  void complain(const std::exception_ptr& failure) const;
  awaitable<void> rest(ClockSeconds time);

  std::string name_;
  Clock& clock_;
  Turn turn_;
  std::optional<Complaint> complaint_;
  bool woken_ = false;
  Condition waking_;
  std::optional<Task> task_;
};

}  // namespace qv_sdk::loop
