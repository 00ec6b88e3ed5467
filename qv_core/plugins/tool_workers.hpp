#pragma once

#include <functional>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "qv_core/plugins/tool_worker.hpp"
#include "qv_sdk/loop/task_group.hpp"

namespace qv_core::plugins {

/// Owns the tool worker of each plug-in, which is made when it is first asked for, and stays until its plug-in changes.
class ToolWorkers {
 public:
  using Plugin = std::shared_ptr<const qv_sdk::Manifest>;
  using Make = std::function<std::shared_ptr<ToolWorker>(Plugin plugin)>;

  ToolWorkers(const loop::Executor& executor, Make make)
      : make_(std::move(make)), retirements_(executor, "the retiring tool workers") {}

  /// Returns the worker of the plug-in with this id, even if it was made for an earlier manifest. Starts no process.
  std::shared_ptr<ToolWorker> of(const Plugin& plugin);

  /// Replaces the workers of plug-ins whose manifest has changed. They still answer the requests that they have, since
  /// nobody has stopped the agent. `current` returns a plug-in's present manifest, or null if the plug-in is gone.
  void retire_changed(const std::function<Plugin(std::string_view plugin_id)>& current);

  /// Ends the processes of all workers, also of those that are being replaced, and returns when none is left.
  awaitable<void> stop_all();

  /// Like `stop_all`, but no worker starts a process from now on.
  awaitable<void> close();

  /// Whether `close` was called. Callers of tools then give up.
  bool is_closed() const { return is_closed_; }
  awaitable<void> until_closed();

 private:
  awaitable<void> stop_retired(std::list<std::shared_ptr<ToolWorker>>::iterator retired);

  const Make make_;
  std::map<std::string, std::shared_ptr<ToolWorker>, std::less<>> workers_;
  std::list<std::shared_ptr<ToolWorker>> retired_;  ///< replaced workers that may still have a process
  loop::TaskGroup retirements_;
  bool is_closed_ = false;
  loop::Condition closing_;
};

}  // namespace qv_core::plugins
