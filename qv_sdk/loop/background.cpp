/*
 * Repeats a step in a task of its own, and ends tasks by cancelling them until they stop. The
 * repeating loop alternates between the step and a sleep that `wake` can cut short. Stopping it
 * uses the same cancelling loop as other tasks and groups.
 */
#include "qv_sdk/loop/background.hpp"

namespace qv_sdk::loop {
namespace {

namespace asio = boost::asio;

constexpr Logger LOG("qv_sdk.loop.background");

awaitable<void> cancel_until_done(auto& work, RealSeconds ceiling) {
  const Deadline deadline = after(ceiling);
  while (!work.done()) {
    if (now() >= deadline) {
      LOG.warning("{} did not stop {} s after it was cancelled; left behind", work.name(), ceiling.count());
      work.detach();
      co_return;
    }
    work.cancel();
    // Waits for the deadline or the next request, whichever is sooner. With a ceiling of 15 s,
    // that makes about 150 requests.
    co_await work.wait(std::min(deadline, now() + RECANCEL));
  }
}

}  // namespace

awaitable<void> stop_background(Task& task, RealSeconds ceiling) {
  co_await cancel_until_done(task, ceiling);
  if (task.failure()) {
    std::rethrow_exception(task.failure());
  }
}

awaitable<void> stop_background(TaskGroup& tasks, RealSeconds ceiling) {
  // This overload is no coroutine, so the group is closed at the call, even before the result is
  // awaited.
  tasks.close();
  return cancel_until_done(tasks, ceiling);
}

void PeriodicTask::start(const Executor& executor) {
  if (!task_) {
    task_.emplace(executor, name_, run());
  }
}

void PeriodicTask::wake() {
  // The flag outlasts the notification, so a wake during the step isn't lost: the next sleep finds
  // it set.
  is_woken_ = true;
  wake_condition_.notify();
}

awaitable<void> PeriodicTask::stop() {
  if (task_) {
    co_await stop_background(*task_);
    task_.reset();
  }
}

awaitable<void> PeriodicTask::run() {
  while (true) {
    std::exception_ptr failure;
    try {
      co_await sleep_until_woken(co_await step_());
    } catch (...) {
      // C++ can't await in a `catch`, so the failure is kept and handled below.
      failure = std::current_exception();
    }
    // The exception doesn't tell whether the task was cancelled: a request in the step throws the same at its time-out.
    if (is_cancelled(co_await asio::this_coro::cancellation_state)) {
      if (failure) {
        std::rethrow_exception(failure);
      }
      co_return;
    }
    if (failure) {
      log_failure(failure);
      // This sleep is outside the `try`, so a cancellation here leaves `run` and ends the task.
      co_await sleep_until_woken(SLEEP_AFTER_FAILURE);
    }
  }
}

void PeriodicTask::log_failure(const std::exception_ptr& failure) const {
  if (failure_message_) {
    failure_message_->log.because(failure).error("{}", failure_message_->text);
  } else {
    LOG.because(failure).error("a turn of {} failed", name_);
  }
}

awaitable<void> PeriodicTask::sleep_until_woken(ClockSeconds time) {
  co_await yield();  // or a step that calls `wake` and never waits would keep the loop to itself
  co_await wake_condition_.wait([this] { return is_woken_; }, clock_, time);
  // Cleared after a time-out too. Several wakes before this point count as one.
  is_woken_ = false;
}

}  // namespace qv_sdk::loop
