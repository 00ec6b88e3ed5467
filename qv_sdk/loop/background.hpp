#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>

#include "qv_sdk/clock.hpp"
#include "qv_sdk/loop/task.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "qv_sdk/support/logger.hpp"

/// Work that runs for as long as its loop does, and how to stop it so that the process always ends.
namespace qv_sdk::loop {

inline constexpr std::chrono::milliseconds RECANCEL(100);
inline constexpr std::chrono::seconds CEILING(15);

/// Cancels the task again and again until it has ended, since work may ignore one request. Throws what the task has
/// thrown. A task that hasn't ended after `ceiling` is left behind with a warning. A group is closed first, and logs
/// what its tasks throw.
awaitable<void> stop_background(Task& task, RealSeconds ceiling = CEILING);
awaitable<void> stop_background(TaskGroup& tasks, RealSeconds ceiling = CEILING);

/// Calls a function again and again, with sleeps in between, until `stop`. A call that throws is logged, and the next
/// one follows after `SLEEP_AFTER_FAILURE`.
class PeriodicTask {
 public:
  static constexpr ClockSeconds SLEEP_AFTER_FAILURE{60.0};

  /// Does what is due, and returns the time until the next call.
  using Step = std::function<awaitable<ClockSeconds>()>;

  /// Replaces "a turn of <name> failed" in the log.
  struct FailureMessage {
    Logger log;
    const char* text;
  };

  PeriodicTask(std::string name, Clock& clock, Step step, std::optional<FailureMessage> failure_message = {})
      : name_(std::move(name)), clock_(clock), step_(std::move(step)), failure_message_(failure_message) {}

  /// Starts the task that makes the calls. Does nothing if that runs already.
  void start(const Executor& executor);

  /// Ends the present sleep, or the next one as soon as it begins.
  void wake();

  awaitable<void> stop();

 private:
  awaitable<void> run();
  void log_failure(const std::exception_ptr& failure) const;
  awaitable<void> sleep_until_woken(ClockSeconds time);

  std::string name_;
  Clock& clock_;
  Step step_;
  std::optional<FailureMessage> failure_message_;
  bool is_woken_ = false;
  Condition wake_condition_;
  std::optional<Task> task_;
};

}  // namespace qv_sdk::loop
