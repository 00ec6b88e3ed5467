#pragma once

#include <list>
#include <optional>
#include <string>

#include "qv_sdk/loop/task.hpp"

namespace qv_sdk::loop {

/// Owns any number of tasks whose results nobody waits for. Each leaves when it ends; one that fails is logged.
class TaskGroup {
 public:
  TaskGroup(Executor executor, std::string name) : executor_(std::move(executor)), name_(std::move(name)) {}

  /// Answers whether the work was taken. A group that is closed drops it before it has begun.
  bool start(awaitable<void> work);

  /// Refuses new work from now on, so that none slips in behind whoever waits for the rest.
  void close() { is_closed_ = true; }

  const std::string& name() const { return name_; }
  std::size_t size() const { return tasks_.size(); }
  bool done() const { return tasks_.empty(); }

  void cancel();

  /// Answers whether none is left by the deadline.
  awaitable<bool> wait(Deadline deadline = NEVER);

 private:
  Executor executor_;
  std::string name_;
  std::list<std::optional<Task>> tasks_;  ///< a task is told its place, so the place is there first
  bool is_closed_ = false;
  Condition emptied_;
};

}  // namespace qv_sdk::loop
