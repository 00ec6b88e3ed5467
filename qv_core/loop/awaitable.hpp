#pragma once

#include <boost/asio/awaitable.hpp>
#include <boost/asio/cancellation_state.hpp>
#include <boost/asio/this_coro.hpp>

namespace qv_core {

using boost::asio::awaitable;

namespace loop {

/// Of `co_await asio::this_coro::cancellation_state`. It can't be a coroutine: a cancelled task fails to await one.
inline bool is_cancelled(const boost::asio::cancellation_state& task) {
  return task.cancelled() != boost::asio::cancellation_type::none;
}

}  // namespace loop
}  // namespace qv_core
