#pragma once

#include <list>
#include <optional>
#include <string>

#include "qv_sdk/loop/task.hpp"

namespace qv_sdk::loop {

/// Owns any number of tasks whose results nobody needs. A task leaves the group when it ends. If it throws, that is
/// logged.
class TaskGroup {
 public:
  TaskGroup(Executor executor, std::string name) : executor_(std::move(executor)), name_(std::move(name)) {}

  /// Starts a task. Returns false, and drops the work, if the group is closed.
  bool start(awaitable<void> work);

  /// Rejects new work from now on, so that none is added while the owner waits for the rest.
  void close() { is_closed_ = true; }

  const std::string& name() const { return name_; }
  std::size_t size() const { return tasks_.size(); }
  bool done() const { return tasks_.empty(); }

  void cancel();

  /// Waits until no task is left. Returns false if some are by the deadline.
  awaitable<bool> wait(Deadline deadline = NEVER);

  /// Calls `Task::detach` for all tasks that are left.
  void detach();

 private:
  Executor executor_;
  std::string name_;
  std::list<std::optional<Task>> tasks_;  ///< optional, since a task's callback must know its place in the list
  bool is_closed_ = false;
  Condition emptied_;
  [[no_unique_address]] LoopChecker checker_;
};

}  // namespace qv_sdk::loop
