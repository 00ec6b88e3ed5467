/*
 * Runs a coroutine beside its starter and keeps the outcome for whoever asks. The running work,
 * the handle and each wait share one state, so the handle may go first. The end of the work
 * records the outcome, wakes the waits and then calls back. A race needs no handle: it waits for
 * both of its coroutines itself.
 */
#include "qv_core/loop/task.hpp"

#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/deferred.hpp>
#include <boost/asio/experimental/parallel_group.hpp>
#include <boost/asio/use_awaitable.hpp>

namespace qv_core::loop {

namespace asio = boost::asio;

bool is_cancellation(const std::exception_ptr& failure) {
  try {
    if (failure) {
      std::rethrow_exception(failure);
    }
    return false;
  } catch (const boost::system::system_error& error) {
    return error.code() == asio::error::operation_aborted;
  } catch (...) {
    return false;
  }
}

struct Task::State {
  asio::cancellation_signal signal;
  Condition ended;
  std::function<void()> on_end;
  std::exception_ptr failure;
  bool begun = false;
  bool cancelled = false;
  bool done = false;

  /// Asio would begin the work inside the constructor; and a coroutine that it is told to cancel before its first
  /// wait throws past its own completion, out of the loop.
  awaitable<void> run(awaitable<void> work) {
    co_await next_turn();
    begun = true;
    if (!cancelled) {
      co_await std::move(work);
    }
  }

  void end(std::exception_ptr outcome) {
    done = true;
    // An abort that nobody asked for stays a failure, and so does any other error after a
    // cancelling.
    failure = cancelled && is_cancellation(outcome) ? nullptr : std::move(outcome);
    ended.notify();
    // Moved out first, because the callback may destroy the Task, whose destructor clears
    // `on_end`: the function would be destroyed while it runs.
    if (const auto callback = std::exchange(on_end, nullptr)) {
      callback();
    }
  }
};

Task::Task(const Executor& executor, std::string name, awaitable<void> work, std::function<void()> on_end)
    : name_(std::move(name)), state_(std::make_shared<State>()) {
  state_->on_end = std::move(on_end);
  auto completion = [state = state_](std::exception_ptr outcome) { state->end(std::move(outcome)); };
  asio::co_spawn(executor, state_->run(std::move(work)),
                 asio::bind_cancellation_slot(state_->signal.slot(), std::move(completion)));
}

// The work isn't cancelled here; it runs on without a callback.
Task::~Task() { state_->on_end = nullptr; }

bool Task::done() const { return state_->done; }

std::exception_ptr Task::failure() const { return state_->failure; }

void Task::cancel() {
  state_->cancelled = true;
  // Before the work has begun, the flag is enough: `run` sees it and skips the work.
  if (state_->begun && !state_->done) {
    state_->signal.emit(asio::cancellation_type::terminal);
  }
}

awaitable<bool> Task::wait(Deadline deadline) const {
  // The lambda's copy keeps the state, and with it the condition, alive if the Task goes
  // meanwhile.
  return state_->ended.wait([state = state_] { return state->done; }, deadline);
}

awaitable<void> race(awaitable<void> one, awaitable<void> other) {
  const Executor executor = co_await asio::this_coro::executor;
  const auto [order, of_one, of_other] =
      co_await asio::experimental::make_parallel_group(asio::co_spawn(executor, std::move(one), asio::deferred),
                                                       asio::co_spawn(executor, std::move(other), asio::deferred))
          .async_wait(asio::experimental::wait_for_one(), asio::use_awaitable);
  // `order[0]` is the index of the one that ended first: if `other` did, it is 1, and `first` is
  // `of_other`. A failure of the first wins, and the second's is dropped then.
  const auto& [first, second] = order[0] == 0 ? std::tie(of_one, of_other) : std::tie(of_other, of_one);
  if (first) {
    std::rethrow_exception(first);
  }
  if (second && !is_cancellation(second)) {
    std::rethrow_exception(second);
  }
}

}  // namespace qv_core::loop
