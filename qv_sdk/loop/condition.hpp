#pragma once

#include <boost/intrusive/list.hpp>
#include <chrono>
#include <concepts>
#include <functional>

#include "qv_sdk/clock.hpp"
#include "qv_sdk/loop/awaitable.hpp"
#include "qv_sdk/loop/loop_checker.hpp"
#include "qv_sdk/support/real_time.hpp"

/// What a task can wait for: real time, the loop's next iteration, or something that another task changes.
namespace qv_sdk::loop {

using Deadline = std::chrono::steady_clock::time_point;

inline constexpr Deadline NEVER = Deadline::max();

inline Deadline now() { return std::chrono::steady_clock::now(); }
inline Deadline after(RealSeconds time) { return now() + to_duration(time); }

/// Sleeps in real time. Code whose tests must not wait sleeps on a `Clock` instead.
awaitable<void> sleep(RealSeconds time);

/// Lets the loop run everything else that is ready. For a task that might otherwise never wait.
awaitable<void> yield();

/// A condition variable for the coroutines of one loop. Needs no lock, since it belongs to the loop's thread: code that
/// changes something calls `notify`, and the waiting tasks look at their predicates again.
class Condition {
 public:
  Condition() = default;
  Condition(const Condition&) = delete;
  Condition& operator=(const Condition&) = delete;
  ~Condition() { checker_.check_idle(waiters_.empty(), "a Condition"); }

  /// Makes every waiting task look again, in a later iteration of the loop.
  void notify();

  /// Like `notify`, for the task that has waited longest. For a place that only one can take. If that task doesn't take
  /// it, because it was cancelled or waits for something else too, it must call `notify_one` itself.
  void notify_one();

  /// Waits until `is_met` returns true. Returns false if it doesn't by the deadline. If this returns true, the
  /// condition still holds: no other task has run since the last look. Throws `operation_aborted` if the task is
  /// cancelled.
  awaitable<bool> wait(std::predicate auto is_met, Deadline deadline = NEVER) {
    while (!is_met()) {
      if (deadline != NEVER && now() >= deadline) {
        co_return false;
      }
      co_await next_notification(deadline);
    }
    co_return true;
  }

  /// Like the above, with a time limit on a clock.
  awaitable<bool> wait(std::function<bool()> is_met, Clock& clock, ClockSeconds timeout);

 private:
  /// Leaves the list when its coroutine ends or is destroyed.
  struct Link : boost::intrusive::list_base_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>> {};
  struct Waiter;

  awaitable<void> next_notification(Deadline deadline);

  boost::intrusive::list<Link, boost::intrusive::constant_time_size<false>> waiters_;
  [[no_unique_address]] LoopChecker checker_;
};

}  // namespace qv_sdk::loop
