/*
 * Keeps running tasks in a list from which each removes itself through its end callback, so an
 * empty list means that all are done.
 */
#include "qv_core/loop/task_group.hpp"

#include "qv_sdk/logger.hpp"

namespace qv_core::loop {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.loop.task_group");

}  // namespace

void TaskGroup::start(awaitable<void> work) {
  const auto place = tasks_.emplace(tasks_.end());
  place->emplace(executor_, name_, std::move(work), [this, place] {
    if (const std::exception_ptr failure = (*place)->failure()) {
      LOG.because(failure).error("a task of {} failed", name_);
    }
    // This destroys the Task within its own callback. `State::end` has moved the callback out, so
    // its captures still hold.
    tasks_.erase(place);
    if (done()) {
      emptied_.notify();
    }
  });
}

void TaskGroup::cancel() {
  for (std::optional<Task>& task : tasks_) {
    task->cancel();
  }
}

awaitable<bool> TaskGroup::wait(Deadline deadline) {
  return emptied_.wait([this] { return done(); }, deadline);
}

}  // namespace qv_core::loop
