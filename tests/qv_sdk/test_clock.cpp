/*
 * Moves a test's clock by hand and wakes sleeping tasks in the order in which they are due.
 * `sleep` files a timer under its due time, and `advance` takes the timers out one by one, sets
 * the clock to each and runs the loop until nothing is ready.
 */
#include "tests/qv_sdk/test_clock.hpp"

#include <boost/asio/post.hpp>
#include <boost/asio/redirect_error.hpp>

namespace asio = boost::asio;

namespace {

// A sleeper waits on a timer that never expires. To wake it, `advance` changes the timer's expiry.
constexpr auto NEVER = asio::steady_timer::time_point::max();
constexpr auto DUE = asio::steady_timer::time_point::min();

}  // namespace

qv_sdk::awaitable<void> TestClock::sleep(qv_sdk::ClockSeconds time) {
  if (qv_sdk::to_duration(in_real_time(time, 1.0)).count() == 0) {
    co_await asio::post(loop_, qv_sdk::USE_AWAITABLE);
    co_return;
  }
  const auto timer = std::make_shared<asio::steady_timer>(loop_, NEVER);
  sleepers_.emplace(now_ + time.count(), timer);
  boost::system::error_code aborted;
  co_await timer->async_wait(asio::redirect_error(qv_sdk::USE_AWAITABLE, aborted));
  // Both a wake-up and a cancellation end the wait with an error, so only the changed expiry tells
  // them apart.
  if (timer->expiry() != DUE) {
    throw boost::system::system_error(aborted);
  }
}

void TestClock::advance(double seconds) {
  const double end = now_ + seconds;
  // Tasks started just before get to their first sleep while the clock still shows the old time.
  run_what_is_ready();
  while (!sleepers_.empty() && sleepers_.begin()->first <= end) {
    const auto sleeper = sleepers_.extract(sleepers_.begin());
    now_ = sleeper.key();
    if (const auto timer = sleeper.mapped().lock()) {  // unless its task was cancelled
      timer->expires_at(DUE);
    }
    // A woken task may sleep again before `end`, so the loop looks at the map afresh: with a
    // rhythm of 60 seconds, advance(180) wakes it at 60, 120 and 180.
    run_what_is_ready();
  }
  now_ = end;
}

void TestClock::run_what_is_ready() {
  // A loop that ran out of work counts as stopped, and `poll` would return at once without this.
  loop_.restart();
  loop_.poll();
}
