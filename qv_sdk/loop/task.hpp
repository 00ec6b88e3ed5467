#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <string>

#include "qv_sdk/loop/condition.hpp"

/// Coroutines that run beside the one that started them. All of it belongs to the loop's thread.
///
/// Cancelling reaches a task at the wait that it is in, as `operation_aborted`, and again at each later one. So what
/// must be awaited on the way out goes into a `finally` (`ending.hpp`).
namespace qv_sdk::loop {

/// Whoever holds a task cancels it and waits for it before anything that it uses goes away.
class Task {
 public:
  /// The work begins on a later turn of the loop. `on_end` is called when it has ended, and may destroy this object.
  Task(const Executor& executor, std::string name, awaitable<void> work, std::function<void()> on_end = {});
  Task(const Task&) = delete;
  Task& operator=(const Task&) = delete;
  ~Task();

  const std::string& name() const { return name_; }
  bool done() const;

  /// The error that the work ended with, unless that was its cancelling.
  std::exception_ptr failure() const;

  /// Only asks the work to end: it may ignore that.
  void cancel();

  /// Answers whether it is done by the deadline.
  awaitable<bool> wait(Deadline deadline = NEVER) const;

 private:
  struct State;

  std::string name_;
  std::shared_ptr<State> state_;
};

}  // namespace qv_sdk::loop
