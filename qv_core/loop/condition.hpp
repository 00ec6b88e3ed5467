#pragma once

#include <boost/intrusive/list.hpp>
#include <chrono>
#include <concepts>

#include "qv_core/loop/awaitable.hpp"

namespace qv_core::loop {

using Duration = std::chrono::steady_clock::duration;
using Deadline = std::chrono::steady_clock::time_point;

inline constexpr Deadline NEVER = Deadline::max();

inline Deadline now() { return std::chrono::steady_clock::now(); }

/// So many real seconds from now.
Deadline after(double seconds);

/// Real time. What a test may want to shorten sleeps on a `qv_sdk::Clock` instead.
awaitable<void> sleep(Duration time);

/// Lets the loop run all else that is ready. For a task that might never have to wait.
awaitable<void> next_turn();

/// A condition variable for the coroutines of one loop: whoever changes something notifies, and whoever waits says for
/// what. It needs no lock, and belongs to the loop's thread.
class Condition {
 public:
  /// Lets every waiter look again, on a later turn of the loop.
  void notify();

  /// Answers whether `is_met` before the deadline. A task that is cancelled leaves with `operation_aborted`.
  awaitable<bool> wait(std::predicate auto is_met, Deadline deadline = NEVER) {
    while (!is_met()) {
      if (now() >= deadline) {
        co_return false;
      }
      co_await next_notice(deadline);
    }
    co_return true;
  }

 private:
  /// Takes itself off the list when its coroutine goes, in whatever way.
  struct Link : boost::intrusive::list_base_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>> {};
  struct Waiter;

  awaitable<void> next_notice(Deadline deadline);

  boost::intrusive::list<Link, boost::intrusive::constant_time_size<false>> waiters_;
};

}  // namespace qv_core::loop
