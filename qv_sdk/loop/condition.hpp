#pragma once

#include <boost/intrusive/list.hpp>
#include <chrono>
#include <concepts>
#include <functional>

#include "qv_sdk/clock.hpp"
#include "qv_sdk/loop/awaitable.hpp"
#include "qv_sdk/support/real_time.hpp"

/// What a task waits for: real time, its next turn, or something that another task changes.
namespace qv_sdk::loop {

using Deadline = std::chrono::steady_clock::time_point;

inline constexpr Deadline NEVER = Deadline::max();

inline Deadline now() { return std::chrono::steady_clock::now(); }
inline Deadline after(RealSeconds time) { return now() + to_duration(time); }

/// What a test may want to shorten sleeps on a `Clock` instead.
awaitable<void> sleep(RealSeconds time);

/// Lets the loop run all else that is ready. For a task that might never have to wait.
awaitable<void> next_turn();

/// A condition variable for the coroutines of one loop: whoever changes something notifies, and whoever waits says for
/// what. It needs no lock, and belongs to the loop's thread.
class Condition {
 public:
  /// Lets every waiter look again, on a later turn of the loop.
  void notify();

  /// The same for the one that has waited longest, where there is room for one more. If that doesn't take it, because
  /// it was cancelled or waits for something else too, it must pass this on.
  void notify_one();

  /// Answers whether `is_met` before the deadline. If so, it still is: no other task has run since the last look. A
  /// task that is cancelled leaves with `operation_aborted`.
  awaitable<bool> wait(std::predicate auto is_met, Deadline deadline = NEVER) {
    while (!is_met()) {
      if (deadline != NEVER && now() >= deadline) {
        co_return false;
      }
      co_await next_notice(deadline);
    }
    co_return true;
  }

  /// Waits in that way for at most so long on a clock.
  awaitable<bool> wait(std::function<bool()> is_met, Clock& clock, ClockSeconds most);

 private:
  /// Takes itself off the list when its coroutine goes, in whatever way.
  struct Link : boost::intrusive::list_base_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>> {};
  struct Waiter;

  awaitable<void> next_notice(Deadline deadline);

  boost::intrusive::list<Link, boost::intrusive::constant_time_size<false>> waiters_;
};

}  // namespace qv_sdk::loop
