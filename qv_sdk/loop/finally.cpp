/*
 * Awaits a cleanup even if the work before it has thrown or its task is cancelled. `finally` keeps
 * the work's exception and hands the cleanup to `shield`, which spawns it as a coroutine of its
 * own, out of reach of the caller's cancellation. The outcome comes back through a `ShieldedWork`,
 * whose timer serves only as a signal: `finish` cancels it to wake the caller.
 */
#include "qv_sdk/loop/finally.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/steady_timer.hpp>

#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_sdk::loop {
namespace {

namespace asio = boost::asio;

constexpr Logger LOG("qv_sdk.loop.finally");

// Held by both the completion handler and the waiting coroutine, so either may go first. The last
// one to leave destroys it.
class ShieldedWork {
 public:
  explicit ShieldedWork(const Executor& executor) : completion_timer_(executor, NEVER) {}
  ShieldedWork(const ShieldedWork&) = delete;
  ShieldedWork& operator=(const ShieldedWork&) = delete;
  ~ShieldedWork() {
    if (failure_) {
      LOG.because(failure_).error("an ending failed after its caller had gone");
    }
  }

  void finish(std::exception_ptr failure) {
    is_finished_ = true;
    failure_ = std::move(failure);
    completion_timer_.cancel();
  }

  static awaitable<void> wait(std::shared_ptr<ShieldedWork> shielded) {
    // Work that has already finished has cancelled the timer with nobody waiting on it, so a wait
    // begun now would not be woken.
    if (!shielded->is_finished_) {
      // The empty slot keeps the task's own cancellation away from this wait. `as_tuple` turns the
      // error from the cancelled timer, which is the normal way to wake, into a value instead of
      // an exception.
      const asio::cancellation_slot no_slot;
      co_await shielded->completion_timer_.async_wait(
          asio::bind_cancellation_slot(no_slot, asio::as_tuple(USE_AWAITABLE)));
    }
    if (shielded->failure_) {
      // Leaves `failure_` null, so the destructor logs only a failure that no caller has received.
      std::rethrow_exception(std::exchange(shielded->failure_, nullptr));
    }
  }

 private:
  asio::steady_timer completion_timer_;
  bool is_finished_ = false;
  std::exception_ptr failure_;
};

/// Makes an exception that `cleanup` throws before it returns an awaitable arrive like any other.
awaitable<void> run_cleanup(Cleanup cleanup) { co_await cleanup(); }

}  // namespace

awaitable<void> finally(awaitable<void> work, Cleanup cleanup) {
  std::exception_ptr failure;
  try {
    co_await std::move(work);
  } catch (...) {
    failure = std::current_exception();
  }

  co_await asio::this_coro::throw_if_cancelled(false);  // only for the next wait: a cancelled task stays so
  try {
    co_await shield(co_await asio::this_coro::executor, run_cleanup(std::move(cleanup)));
  } catch (...) {
    if (failure) {
      LOG.because(std::current_exception()).error("an ending failed, after the work before it had");
    } else {
      failure = std::current_exception();
    }
  }
  co_await asio::this_coro::throw_if_cancelled(true);
  if (failure) {
    std::rethrow_exception(failure);
  }
}

awaitable<void> shield(const Executor& executor, awaitable<void> work) {
  auto shielded = std::make_shared<ShieldedWork>(executor);
  asio::co_spawn(executor, std::move(work), std::bind_front(&ShieldedWork::finish, shielded));
  // `shield` is not a coroutine itself, so the work above is spawned even if the awaitable
  // returned here is dropped.
  return ShieldedWork::wait(std::move(shielded));
}

}  // namespace qv_sdk::loop
