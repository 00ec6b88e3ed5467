#pragma once

#include <functional>
#include <optional>

#include "qv_sdk/loop/awaitable.hpp"

/// Cleaning up that must be awaited. C++ can't await in a destructor or a `catch`, and a cancelled task can't await
/// anything.
///
///   std::optional<Session> session;
///   const auto talk = [&]() -> awaitable<Answer> {
///     session = co_await open();
///     co_return co_await session->ask();
///   };
///   co_return co_await finally(talk(), [&]() -> awaitable<void> {
///     if (session) {
///       co_await session->close();
///     }
///   });
namespace qv_sdk::loop {

using Cleanup = std::function<awaitable<void>()>;

/// Awaits `work`, and then `cleanup`, also if `work` throws or is cancelled. Returns or throws what `work` did.
///
/// The cleanup is never cancelled, and may use the caller's variables. A cancellation that comes meanwhile takes effect
/// at the task's next wait. Throws what `cleanup` throws if `work` has succeeded; if both throw, the cleanup's
/// exception is logged.
///
/// Like any coroutine, this doesn't begin in a task that is cancelled already, and a task may be so after any wait. So
/// what the cleanup releases must be acquired inside `work`, as above, or with no `co_await` between that and this
/// call.
awaitable<void> finally(awaitable<void> work, Cleanup cleanup);

template <class T>
awaitable<T> finally(awaitable<T> work, Cleanup cleanup) {
  std::optional<T> value;
  co_await finally(store_result(value, std::move(work)), std::move(cleanup));
  co_return *std::move(value);
}

/// Starts `work`, which is never cancelled, before this returns. For the `close` of a class, which must happen even if
/// the caller doesn't await it. `work` must own all that it uses.
///
/// Awaiting the result waits for `work` and throws what it threw. A cancellation that comes meanwhile takes effect at
/// the task's next wait. If the result isn't awaited, as in a task that was cancelled before, a failure is logged.
awaitable<void> shield(const Executor& executor, awaitable<void> work);

}  // namespace qv_sdk::loop
