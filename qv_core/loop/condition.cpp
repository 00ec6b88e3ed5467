#include "qv_core/loop/condition.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>

namespace qv_core::loop {

namespace asio = boost::asio;

awaitable<void> sleep(Duration time) {
  asio::steady_timer timer(co_await asio::this_coro::executor, time);
  co_await timer.async_wait(asio::use_awaitable);
}

void Condition::notify() {
  for (Waiter& waiter : waiters_) {
    waiter.timer.cancel();
  }
}

awaitable<void> Condition::next_notice(Deadline deadline) {
  Waiter waiter{{}, asio::steady_timer(co_await asio::this_coro::executor, deadline)};
  waiters_.push_back(waiter);
  // A notice and the task's cancelling end the timer alike; only the task knows which it was.
  co_await waiter.timer.async_wait(asio::as_tuple(asio::use_awaitable));
  if ((co_await asio::this_coro::cancellation_state).cancelled() != asio::cancellation_type::none) {
    throw boost::system::system_error(asio::error::operation_aborted);
  }
}

}  // namespace qv_core::loop
