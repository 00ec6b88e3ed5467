/*
 * Runs coroutines concurrently as Asio parallel groups and picks the exception that the caller
 * should see. A group completes only when all its members have, including those it has cancelled,
 * so their references to the caller's variables stay valid. `with_limit` builds on `race` and
 * reports through a flag whether the work reached its end.
 */
#include "qv_sdk/loop/race.hpp"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/deferred.hpp>
#include <boost/asio/experimental/parallel_group.hpp>

namespace qv_sdk::loop {

namespace asio = boost::asio;

awaitable<void> race(awaitable<void> one, awaitable<void> other) {
  const Executor executor = co_await asio::this_coro::executor;
  const auto [order, of_one, of_other] =
      co_await asio::experimental::make_parallel_group(asio::co_spawn(executor, std::move(one), asio::deferred),
                                                       asio::co_spawn(executor, std::move(other), asio::deferred))
          .async_wait(asio::experimental::wait_for_one(), USE_AWAITABLE);
  // `order` lists the indexes by time of completion. If `other` ends first, `order[0]` is 1 and
  // `first` refers to `of_other`.
  const auto& [first, second] = order[0] == 0 ? std::tie(of_one, of_other) : std::tie(of_other, of_one);
  if (first) {
    std::rethrow_exception(first);
  }
  // The loser normally ends with the cancellation that the group sent it, which is no failure.
  // Another exception from it still counts.
  if (second && !is_cancellation(second)) {
    std::rethrow_exception(second);
  }
}

awaitable<void> when_all(std::vector<awaitable<void>> works) {
  if (works.empty()) {
    co_return;
  }
  const Executor executor = co_await asio::this_coro::executor;
  // The operand of `decltype` isn't evaluated, so nothing is moved or spawned here.
  std::vector<decltype(asio::co_spawn(executor, std::move(works.front()), asio::deferred))> spawned;
  spawned.reserve(works.size());
  for (awaitable<void>& work : works) {
    spawned.push_back(asio::co_spawn(executor, std::move(work), asio::deferred));
  }
  const auto [order, failures] = co_await asio::experimental::make_parallel_group(std::move(spawned))
                                     .async_wait(asio::experimental::wait_for_one_error(), USE_AWAITABLE);
  // Goes by completion, so that the original exception is found before the cancellations it
  // caused. If 1 succeeds, 2 throws and 0 is then cancelled, the order is 1, 2, 0 and the
  // exception of 2 is thrown.
  for (const std::size_t each : order) {
    if (failures[each]) {
      std::rethrow_exception(failures[each]);
    }
  }
}

awaitable<bool> with_limit(awaitable<void> work, awaitable<void> limit) {
  bool has_ended = false;
  const auto run_to_end = [&]() -> awaitable<void> {
    co_await std::move(work);
    has_ended = true;
  };
  co_await race(run_to_end(), std::move(limit));
  co_return has_ended;
}

}  // namespace qv_sdk::loop
