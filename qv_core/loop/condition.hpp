#pragma once

#include <boost/asio/awaitable.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/intrusive/list.hpp>
#include <chrono>
#include <concepts>

namespace qv_core {

using boost::asio::awaitable;

namespace loop {

using Duration = std::chrono::steady_clock::duration;
using Deadline = std::chrono::steady_clock::time_point;

inline constexpr Deadline NEVER = Deadline::max();

inline Deadline now() { return std::chrono::steady_clock::now(); }

/// Real time. What a test may want to shorten sleeps on a `qv_sdk::Clock` instead.
awaitable<void> sleep(Duration time);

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
  using Hook = boost::intrusive::list_base_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>>;
  struct Waiter : Hook {
    boost::asio::steady_timer timer;
  };

  awaitable<void> next_notice(Deadline deadline);

  boost::intrusive::list<Waiter, boost::intrusive::constant_time_size<false>> waiters_;
};

}  // namespace loop
}  // namespace qv_core
