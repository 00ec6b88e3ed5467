#pragma once

#include <functional>
#include <optional>

#include "qv_sdk/loop/awaitable.hpp"

/// Endings that must run, although C++ can't await in a destructor or a `catch`, and a cancelled task can't at all.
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

using Ending = std::function<awaitable<void>()>;

/// Awaits `work`; however that ends, cancelling included, awaits `ending`; then answers or fails as `work` did.
///
/// The ending is never cancelled, and may use the caller's variables. A cancelling that comes meanwhile is kept for the
/// task's next wait. If the ending fails, so does this; if both fail, the ending's failure is logged.
///
/// Like any coroutine, this doesn't begin in a task that is cancelled already, and any wait may leave a task in that
/// state. So what the ending gives back is taken inside `work`, as above, or with no wait before this call.
awaitable<void> finally(awaitable<void> work, Ending ending);

template <class T>
awaitable<T> finally(awaitable<T> work, Ending ending) {
  std::optional<T> value;
  co_await finally(keep_in(value, std::move(work)), std::move(ending));
  co_return *std::move(value);
}

/// For the `close` of a class, which must happen even if nobody is left to await it. `work` is on its way when this
/// returns and is never cancelled, so it owns all that it touches.
///
/// Awaiting the result waits for it and fails as it did. A cancelling that comes meanwhile is kept for the task's next
/// wait. If the result is dropped, as in a task that was cancelled before, a failure is logged.
awaitable<void> shield(const Executor& executor, awaitable<void> work);

}  // namespace qv_sdk::loop
