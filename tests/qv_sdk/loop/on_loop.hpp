#pragma once

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/use_future.hpp>

#include "qv_sdk/loop/task.hpp"

/// Does something on the thread of a loop that runs beside the test, and waits for its result.
auto run_on_loop(const qv_sdk::loop::Executor& executor, auto work) {
  const auto as_coroutine = [&]() -> qv_sdk::awaitable<decltype(work())> { co_return work(); };
  return boost::asio::co_spawn(executor, as_coroutine, boost::asio::use_future).get();
}

/// A wait that swallows so many cancellings.
inline qv_sdk::awaitable<void> ignore_cancellation(int times) {
  for (; times > 0; --times) {
    try {
      co_await qv_sdk::loop::sleep(std::chrono::hours(1));
    } catch (const boost::system::system_error&) {  // NOLINT(bugprone-empty-catch)
    }
    co_await boost::asio::this_coro::reset_cancellation_state();
  }
  co_await qv_sdk::loop::sleep(std::chrono::hours(1));
}
