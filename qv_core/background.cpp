/*
 * Repeats a turn for as long as its task runs, and ends tasks by cancelling them until they are
 * gone. `start` launches `beat`, which alternates between the turn and a sleep; `wake` cuts that
 * sleep short through the flag `woken_`, and `stop` goes through the same cancelling loop as the
 * free functions.
 */
#include "qv_core/background.hpp"

#include "qv_sdk/logger.hpp"

namespace qv_core {
namespace {

namespace asio = boost::asio;

constexpr qv_sdk::Logger LOG("qv_core.background");

awaitable<void> cancel_until_gone(auto& work, loop::Duration ceiling) {
  const loop::Deadline deadline = loop::now() + ceiling;
  while (!work.done()) {
    if (loop::now() >= deadline) {
      LOG.warning("{} did not stop {:.0f} s after it was cancelled; left behind", work.name(),
                  std::chrono::duration<double>(ceiling).count());
      co_return;
    }
    work.cancel();
    // Waits at most 100 ms before the next request, so a ceiling of 15 s allows for about 150 of
    // them.
    co_await work.wait(std::min(deadline, loop::now() + RECANCEL));
  }
}

}  // namespace

awaitable<void> stop_background(loop::Task& task, loop::Duration ceiling) {
  co_await cancel_until_gone(task, ceiling);
  if (task.failure()) {
    std::rethrow_exception(task.failure());
  }
}

awaitable<void> stop_background(loop::TaskGroup& tasks, loop::Duration ceiling) {
  return cancel_until_gone(tasks, ceiling);
}

void BackgroundLoop::start(const loop::Executor& executor) {
  if (!task_) {
    task_.emplace(executor, name_, beat());
  }
}

void BackgroundLoop::wake() {
  // The flag outlasts the notification: if nobody waits yet, as during a turn, the next
  // `until_woken` finds it set.
  woken_ = true;
  waking_.notify();
}

awaitable<void> BackgroundLoop::stop() {
  if (task_) {
    co_await stop_background(*task_);
    task_.reset();
  }
}

awaitable<void> BackgroundLoop::beat() {
  while (true) {
    // A handler can't contain `co_await`, so the exception is kept until after it.
    std::exception_ptr failure;
    try {
      const double seconds = co_await turn_();
      co_await loop::race(until_woken(), clock_.sleep(seconds));
    } catch (...) {
      failure = std::current_exception();
    }
    // Only the task knows that it was cancelled: a request in the turn may end the same way at its own time-out.
    if (loop::is_cancelled(co_await asio::this_coro::cancellation_state)) {
      if (failure) {
        std::rethrow_exception(failure);
      }
      co_return;
    }
    if (failure) {
      LOG.because(failure).error("a turn of {} failed", name_);
      co_await loop::race(until_woken(), clock_.sleep(SLEEP_AFTER_FAILURE));
    }
  }
}

awaitable<void> BackgroundLoop::until_woken() {
  co_await waking_.wait([this] { return woken_; });
  woken_ = false;
}

}  // namespace qv_core
