#include "qv_core/loop/condition.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>

namespace qv_core::loop {

namespace asio = boost::asio;

awaitable<void> sleep(Duration time) {
  asio::steady_timer timer(co_await asio::this_coro::executor, time);
  co_await timer.async_wait(asio::use_awaitable);
}

struct Condition::Waiter : Link {
  asio::steady_timer timer;
};

void Condition::notify() {
  for (Link& waiter : waiters_) {
    static_cast<Waiter&>(waiter).timer.cancel();
  }
}

awaitable<void> Condition::next_notice(Deadline deadline) {
  Waiter waiter{{}, asio::steady_timer(co_await asio::this_coro::executor, deadline)};
  waiters_.push_back(waiter);
  // A notice and the task's cancelling end the timer alike; only the task knows which it was.
  co_await waiter.timer.async_wait(asio::as_tuple(asio::use_awaitable));
  if (is_cancelled(co_await asio::this_coro::cancellation_state)) {
    throw boost::system::system_error(asio::error::operation_aborted);
  }
}

}  // namespace qv_core::loop
