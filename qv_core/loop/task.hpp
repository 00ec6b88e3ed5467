#pragma once

#include <boost/asio/any_io_executor.hpp>
#include <exception>
#include <functional>
#include <memory>
#include <string>

#include "qv_core/loop/condition.hpp"

/// Coroutines that run beside the one that started them. All of it belongs to the loop's thread.
///
/// Cancelling reaches a task at the wait that it is in, as `operation_aborted`, and again at each later one. An ending
/// that must wait for something begins with `co_await asio::this_coro::reset_cancellation_state()`.
namespace qv_core::loop {

using Executor = boost::asio::any_io_executor;

/// Whether the failure is what a cancelled wait throws.
bool is_cancellation(const std::exception_ptr& failure);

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

  /// What it ended with, unless that was its cancelling.
  std::exception_ptr failure() const;

  /// A request, which the work may ignore.
  void cancel();

  /// Answers whether it is done by the deadline.
  awaitable<bool> wait(Deadline deadline = NEVER) const;

 private:
  struct State;

  std::string name_;
  std::shared_ptr<State> state_;
};

/// Runs both until one ends, then cancels the other and waits for it. Fails as either does, but for that cancelling.
awaitable<void> race(awaitable<void> one, awaitable<void> other);

}  // namespace qv_core::loop
