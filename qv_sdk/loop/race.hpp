#pragma once

#include <optional>
#include <vector>

#include "qv_sdk/clock.hpp"
#include "qv_sdk/loop/condition.hpp"

/// Runs several pieces of work at once, of which one may end the others. Those are cancelled and awaited, so they may
/// use the caller's own variables.
///
///   if (const std::optional<Answer> answer = co_await with_timeout(ask(host), clock, TIMEOUT)) ...
namespace qv_sdk::loop {

/// Runs both until one ends, and cancels the other. Throws what either throws, except for that cancellation.
awaitable<void> race(awaitable<void> one, awaitable<void> other);

/// Runs them all at once, until each has ended. If one throws, the others are cancelled, and this throws the same.
awaitable<void> when_all(std::vector<awaitable<void>> works);

/// Returns the value of `work`, or `std::nullopt` if `limit` ends first. A value that comes while the work is being
/// cancelled is returned too: it may own something that must be released.
template <class T>
awaitable<std::optional<T>> with_limit(awaitable<T> work, awaitable<void> limit) {
  std::optional<T> value;
  co_await race(store_result(value, std::move(work)), std::move(limit));
  co_return value;
}

/// For work without a value: returns whether it has come to its end, if only while it was being cancelled.
awaitable<bool> with_limit(awaitable<void> work, awaitable<void> limit);

template <class T>
auto with_timeout(awaitable<T> work, Clock& clock, ClockSeconds timeout) {
  return with_limit(std::move(work), clock.sleep(timeout));
}

template <class T>
auto with_timeout(awaitable<T> work, RealSeconds timeout) {
  return with_limit(std::move(work), sleep(timeout));
}

}  // namespace qv_sdk::loop
