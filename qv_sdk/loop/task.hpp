#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <string>

#include "qv_sdk/loop/condition.hpp"

/// Coroutines that run concurrently with the one that started them. All of this belongs to the loop's thread.
///
/// A cancelled task gets `operation_aborted` from the `co_await` that it is in, and from each later one. So what must
/// be awaited on the way out goes into a `finally` (`finally.hpp`).
namespace qv_sdk::loop {

/// A running coroutine. Its owner cancels it and waits for its end before anything that it uses is destroyed. The usual
/// way is `stop_background`.
class Task {
 public:
  /// Starts `work` in a later iteration of the loop. `on_end` is called when it has ended, and may destroy this object.
  Task(const Executor& executor, std::string name, awaitable<void> work, std::function<void()> on_end = {});
  Task(const Task&) = delete;
  Task& operator=(const Task&) = delete;
  ~Task();

  const std::string& name() const { return name_; }
  bool done() const;

  /// Returns what the work has thrown. Returns null if it hasn't ended, has succeeded, or has ended by its
  /// cancellation. A cancelled task may still fail with another exception.
  std::exception_ptr failure() const;

  /// Asks the work to end, and returns at once. The work may ignore that.
  void cancel();

  /// Waits for the end of the work. Returns false if it hasn't ended by the deadline.
  awaitable<bool> wait(Deadline deadline = NEVER) const;

  /// Gives the work up, so that this object may be destroyed while it goes on.
  void detach();

 private:
  struct State;

  std::string name_;
  std::shared_ptr<State> state_;
  [[no_unique_address]] LoopChecker checker_;
};

}  // namespace qv_sdk::loop
