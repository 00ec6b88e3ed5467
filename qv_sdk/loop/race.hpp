#pragma once

#include <optional>
#include <vector>

#include "qv_sdk/clock.hpp"
#include "qv_sdk/loop/condition.hpp"

/// Several pieces of work at once, of which one may cut the others short. What loses is cancelled and waited for, so it
/// may use the caller's own variables.
///
///   if (const std::optional<Answer> answer = co_await with_limit(ask(host), clock, PATIENCE)) ...
namespace qv_sdk::loop {

/// Runs both until one ends. Fails as either does, but for the cancelling of the loser.
awaitable<void> race(awaitable<void> one, awaitable<void> other);

/// Runs them all at once, until each has ended. When one fails the others are cancelled, and so this fails.
awaitable<void> all(std::vector<awaitable<void>> works);

/// Gives the value of `work`, or nothing if `limit` ends first. A value that comes while the work is being cancelled
/// still counts: it may hold something that must be given back.
template <class T>
awaitable<std::optional<T>> with_limit(awaitable<T> work, awaitable<void> limit) {
  std::optional<T> value;
  co_await race(keep_in(value, std::move(work)), std::move(limit));
  co_return value;
}

/// For work without a value: answers whether it has come to its end.
awaitable<bool> with_limit(awaitable<void> work, awaitable<void> limit);

template <class T>
auto with_limit(awaitable<T> work, Clock& clock, ClockSeconds most) {
  return with_limit(std::move(work), clock.sleep(most));
}

template <class T>
auto with_limit(awaitable<T> work, RealSeconds most) {
  return with_limit(std::move(work), sleep(most));
}

}  // namespace qv_sdk::loop
