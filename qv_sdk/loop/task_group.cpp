/*
 * Keeps running tasks in a list from which each removes itself through its end callback. The
 * callback logs a failure, erases the entry and, once the list is empty, wakes those in `wait`.
 */
#include "qv_sdk/loop/task_group.hpp"

#include "qv_sdk/support/logger.hpp"

namespace qv_sdk::loop {
namespace {

constexpr Logger LOG("qv_sdk.loop.task_group");

}  // namespace

bool TaskGroup::start(awaitable<void> work) {
  checker_.check_thread(name_);
  if (is_closed_) {
    LOG.debug("{} is closed, and has refused a task", name_);
    return false;
  }
  // The empty entry comes first, so that the callback can capture its iterator, which list changes
  // elsewhere leave valid. The task begins in a later iteration, when the entry is filled.
  const auto entry = tasks_.emplace(tasks_.end());
  entry->emplace(executor_, name_, std::move(work), [this, entry] {
    if (const std::exception_ptr failure = (*entry)->failure()) {
      LOG.because(failure).error("a task of {} failed", name_);
    }
    // Destroys the task that is calling this. `Task::State::end` has moved the callback to a local
    // variable, so its captures remain usable.
    tasks_.erase(entry);
    if (done()) {
      emptied_.notify();
    }
  });
  return true;
}

void TaskGroup::cancel() {
  checker_.check_thread(name_);
  for (std::optional<Task>& task : tasks_) {
    task->cancel();
  }
}

void TaskGroup::detach() {
  for (std::optional<Task>& task : tasks_) {
    task->detach();
  }
}

awaitable<bool> TaskGroup::wait(Deadline deadline) {
  return emptied_.wait([this] { return done(); }, deadline);
}

}  // namespace qv_sdk::loop
