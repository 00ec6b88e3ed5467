#pragma once

#include <boost/asio/cancellation_state.hpp>
#include <boost/asio/error.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/system/system_error.hpp>
#include <exception>
#include <optional>

#include "qv_sdk/support/awaitable.hpp"

namespace qv_sdk::loop {

using Executor = boost::asio::io_context::executor_type;

/// Returns whether the task was cancelled, given its `co_await asio::this_coro::cancellation_state`. This can't be a
/// coroutine, since awaiting one throws in a cancelled task.
inline bool is_cancelled(const boost::asio::cancellation_state& task) {
  return task.cancelled() != boost::asio::cancellation_type::none;
}

/// Throws `operation_aborted` if the task was cancelled. For a wait that ends in the same way whether it was cancelled
/// or not.
inline void throw_if_cancelled(const boost::asio::cancellation_state& task) {
  if (is_cancelled(task)) {
    throw boost::system::system_error(boost::asio::error::operation_aborted);
  }
}

/// Returns whether the exception is what a cancelled wait throws.
bool is_cancellation(const std::exception_ptr& failure);

/// For a `catch` that handles every failure and goes on: rethrows the exception in flight if it is a cancellation.
void rethrow_cancellation();

/// Awaits `work` and stores its value in `place`. For functions that only accept work without a value.
template <class T>
awaitable<void> store_result(std::optional<T>& place, awaitable<T> work) {
  place.emplace(co_await std::move(work));
}

}  // namespace qv_sdk::loop
