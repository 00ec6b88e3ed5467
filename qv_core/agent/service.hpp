#pragma once

#include <functional>
#include <string>

#include "qv_core/agent/activity.hpp"
#include "qv_core/agent/state.hpp"
#include "qv_core/mcp/registry.hpp"
#include "qv_core/mcp/wrapper.hpp"
#include "qv_core/paths.hpp"
#include "qv_core/plugins/registry.hpp"
#include "qv_core/plugins/tool_workers.hpp"

namespace qv_core::agent {

/// All that an AI agent can reach, in one place. The interface calls plug-ins' tools through it too.
class AgentService {
 public:
  struct Surroundings {
    storage::Database& core_db;
    Broadcaster& events;
    const CorePaths& paths;
    loop::Executor executor;
    loop::Pool& pool;
    qv_sdk::Clock& clock;
    plugins::PluginRegistry& plugins;
    engines::Leases& engines;
    std::function<ipc::RpcHandler(const std::string& plugin_id)> rpc_for;  ///< answers that plug-in's tool worker
    std::function<bool()> browser_available;
    std::function<std::string()> language;
    std::function<void(const std::string& plugin_id)> changed;  ///< it may now say something else about addresses
  };

  explicit AgentService(const Surroundings& surroundings);

  /// The plug-ins were read again: their tools are asked for anew, and workers of those that have changed are replaced.
  void plugins_reloaded();

  /// Ends every tool worker.
  awaitable<void> close();

  AgentState state;
  AgentActivity activity;
  plugins::ToolWorkers workers;
  mcp::ToolRegistry registry;
  mcp::ToolCaller caller;

 private:
  plugins::PluginRegistry& plugins_;
};

}  // namespace qv_core::agent
