#pragma once

#include <boost/asio/awaitable.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/use_awaitable.hpp>

namespace qv_sdk {

/// A coroutine on an event loop. asio's default works on any executor, at the price of an allocation for each small
/// step.
template <class T>
using awaitable = boost::asio::awaitable<T, boost::asio::io_context::executor_type>;

/// Lets such a coroutine `co_await` one of asio's own operations.
inline constexpr boost::asio::use_awaitable_t<boost::asio::io_context::executor_type> USE_AWAITABLE;

}  // namespace qv_sdk
