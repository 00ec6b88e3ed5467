/*
 * Runs the main task until it ends or a plain callback throws, then closes the pool, the loop
 * check and the context, and only then rethrows.
 */
#include "qv_sdk/loop/event_loop.hpp"

namespace qv_sdk::loop {

void EventLoop::run(awaitable<void> main) {
  const RunningLoop running;
  const Task task(executor(), "main", std::move(main), [this] { context_.stop(); });
  std::exception_ptr failure;
  try {
    context_.run();
    failure = task.failure();
  } catch (...) {  // from a plain callback, outside any task
    failure = std::current_exception();
  }
  pool_.close();
  // Must precede `shutdown`, which destroys coroutines that still wait: `check_idle` would abort
  // on their busy objects while this loop counts as running.
  running.end();
  context_.shutdown();
  if (failure) {
    std::rethrow_exception(failure);
  }
}

}  // namespace qv_sdk::loop
