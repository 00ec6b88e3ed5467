#pragma once

#include <list>
#include <optional>
#include <string>

#include "qv_core/loop/task.hpp"

namespace qv_core::loop {

/// Owns any number of tasks whose results nobody waits for. Each leaves when it ends; one that fails is logged.
class TaskGroup {
 public:
  TaskGroup(Executor executor, std::string name) : executor_(std::move(executor)), name_(std::move(name)) {}

  void start(awaitable<void> work);

  const std::string& name() const { return name_; }
  bool done() const { return tasks_.empty(); }

  void cancel();

  /// Answers whether none is left by the deadline.
  awaitable<bool> wait(Deadline deadline = NEVER);

 private:
  Executor executor_;
  std::string name_;
  std::list<std::optional<Task>> tasks_;  ///< a task is told its place, so the place is there first
  Condition emptied_;
};

}  // namespace qv_core::loop
