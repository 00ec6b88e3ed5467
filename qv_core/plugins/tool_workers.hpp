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

/// The tool worker of each plug-in. One is made when it is first asked for, and stays until its plug-in changes.
class ToolWorkers {
 public:
  using Plugin = std::shared_ptr<const qv_sdk::Manifest>;
  using Make = std::function<std::shared_ptr<ToolWorker>(Plugin plugin)>;

  ToolWorkers(const loop::Executor& executor, Make make)
      : make_(std::move(make)), retirements_(executor, "the retiring tool workers") {}

  /// The worker of the plug-in with this id, even if it was made for an earlier manifest. It starts nothing yet.
  std::shared_ptr<ToolWorker> of(const Plugin& plugin);

  /// Replaces the workers of plug-ins whose manifest is another one now. They finish what they are at, since nobody has
  /// stopped the agent. `current` gives a plug-in's present manifest, or null.
  void retire_changed(const std::function<Plugin(std::string_view plugin_id)>& current);

  /// Returns when none has a process left, those that are being replaced included.
  awaitable<void> stop_all();

  /// The same for good: no process is started any more.
  awaitable<void> close();

  /// Whether that was called, which then ends what the tools are at.
  bool is_closed() const { return is_closed_; }
  awaitable<void> until_closed();

 private:
  awaitable<void> see_off(std::list<std::shared_ptr<ToolWorker>>::iterator retired);

  const Make make_;
  std::map<std::string, std::shared_ptr<ToolWorker>, std::less<>> workers_;
  std::list<std::shared_ptr<ToolWorker>> retired_;  ///< that may still have a process
  loop::TaskGroup retirements_;
  bool is_closed_ = false;
  loop::Condition closing_;
};

}  // namespace qv_core::plugins
