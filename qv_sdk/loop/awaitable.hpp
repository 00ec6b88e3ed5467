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

/// Takes `co_await asio::this_coro::cancellation_state`. It can't be a coroutine: a cancelled task fails to await one.
inline bool is_cancelled(const boost::asio::cancellation_state& task) {
  return task.cancelled() != boost::asio::cancellation_type::none;
}

/// For a wait that can't tell by itself why it has ended: leaves as a cancelled one does, if the task is cancelled.
inline void leave_if_cancelled(const boost::asio::cancellation_state& task) {
  if (is_cancelled(task)) {
    throw boost::system::system_error(boost::asio::error::operation_aborted);
  }
}

/// Whether the failure is what a cancelled wait throws.
bool is_cancellation(const std::exception_ptr& failure);

/// For a `catch` that goes on after whatever has failed: a cancelling isn't for it, and is thrown on.
void rethrow_cancellation();

/// Lets work that has a value go where only work without one is taken.
template <class T>
awaitable<void> keep_in(std::optional<T>& place, awaitable<T> work) {
  place.emplace(co_await std::move(work));
}

}  // namespace qv_sdk::loop
