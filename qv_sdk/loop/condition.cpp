#include "qv_sdk/loop/condition.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>

#include "qv_sdk/loop/race.hpp"

namespace qv_sdk::loop {

namespace asio = boost::asio;

awaitable<void> sleep(RealSeconds time) {
  asio::steady_timer timer(co_await asio::this_coro::executor, to_duration(time));
  co_await timer.async_wait(USE_AWAITABLE);
}

awaitable<void> yield() { co_await asio::post(co_await asio::this_coro::executor, USE_AWAITABLE); }

struct Condition::Waiter : Link {
  asio::steady_timer timer;
};

void Condition::notify() {
  checker_.check_thread("a Condition");
  for (Link& waiter : waiters_) {
    static_cast<Waiter&>(waiter).timer.cancel();
  }
}

void Condition::notify_one() {
  checker_.check_thread("a Condition");
  if (!waiters_.empty()) {
    static_cast<Waiter&>(waiters_.front()).timer.cancel();
  }
}

awaitable<bool> Condition::wait(std::function<bool()> is_met, Clock& clock, ClockSeconds timeout) {
  const ClockSeconds end = clock.monotonic() + timeout;
  // `with_timeout` returns some iterations of the loop after the condition was met. Meanwhile, another task may have
  // taken what this one has waited for.
  while (!is_met()) {
    if (!co_await with_timeout(wait(std::cref(is_met)), clock, end - clock.monotonic())) {
      co_return is_met();
    }
  }
  co_return true;
}

awaitable<void> Condition::next_notification(Deadline deadline) {
  checker_.check_thread("a Condition");
  Waiter waiter{{}, asio::steady_timer(co_await asio::this_coro::executor, deadline)};
  waiters_.push_back(waiter);
  // A notification cancels the timer just as the cancellation of the task does; only the task's state tells which it
  // was.
  co_await waiter.timer.async_wait(asio::as_tuple(USE_AWAITABLE));
  throw_if_cancelled(co_await asio::this_coro::cancellation_state);
}

}  // namespace qv_sdk::loop
