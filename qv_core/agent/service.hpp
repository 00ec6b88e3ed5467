#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "qv_core/agent/activity.hpp"
#include "qv_core/agent/state.hpp"
#include "qv_core/mcp/client_config.hpp"
#include "qv_core/mcp/core_tools.hpp"
#include "qv_core/mcp/journal.hpp"
#include "qv_core/mcp/protocol.hpp"
#include "qv_core/mcp/registry.hpp"
#include "qv_core/mcp/wrapper.hpp"
#include "qv_core/paths.hpp"
#include "qv_core/plugins/registry.hpp"
#include "qv_core/plugins/tool_workers.hpp"

namespace qv_core::agent {

/// All that an AI agent can reach, in one place. The interface calls plug-ins' tools through it too.
class AgentService {
 public:
  struct Services {
    storage::Database& core_db;
    Broadcaster& events;
    const CorePaths& paths;
    loop::Executor executor;
    loop::ThreadPool& pool;
    qv_sdk::Clock& clock;
    plugins::PluginRegistry& plugins;
    engines::Leases& engines;
    /// Returns the handler for the requests of the plug-in's tool worker.
    std::function<ipc::RpcHandler(const std::string& plugin_id)> rpc_for;
    /// Returns the plug-ins that claim an address, with what each says about it.
    std::function<awaitable<std::vector<questions::Candidate>>(std::string source)> ask;
    mcp::Words words;
    std::function<bool()> window;           ///< returns whether a window is open that can show the person a page
    std::function<bool()> browser;          ///< returns whether plug-ins have a browser
    std::function<std::string()> language;  ///< returns the interface's language, or "" until the person has chosen
    /// Called when the plug-in may say something else about addresses than before.
    std::function<void(const std::string& plugin_id)> changed;
    std::optional<std::filesystem::path> journal{};  ///< the folder of the agent's journal, in a development core
  };

  explicit AgentService(const Services& services);

  /// Refuses every agent from now on, also after a restart, and ends all tool workers with what they do. Runs of
  /// projects go on.
  awaitable<void> stop();
  void resume() { state.resume(); }

  /// Calls a tool that the plug-in offers to the core, in a worker of its own, which is ended afterwards. The plug-in's
  /// usual worker may be busy with the very call that has led here. The tool can't install recipes.
  awaitable<mcp::CallOutcome> call_in_own_worker(std::string plugin_id, std::string tool,
                                                 qv_sdk::text::JsonObject arguments);

  /// The command that starts the bridge to this core.
  const mcp::Command& bridge_command() const { return bridge_; }

  /// Adds the bridge to an AI app's settings.
  awaitable<mcp::Added> connect(std::string client);

  /// Returns the rows of `activity.rows_since`, each with its sentence in the language `locale`.
  awaitable<qv_sdk::text::JsonArray> rows(std::optional<std::int64_t> since, std::string locale, std::int64_t limit);

  /// Call this when the plug-ins were read again, to ask for their tools anew and replace the workers of changed
  /// plug-ins.
  void plugins_reloaded();

  /// Ends every tool worker, and all else that runs here.
  awaitable<void> close();

  AgentState state;
  AgentActivity activity;
  plugins::ToolWorkers workers;
  const std::optional<mcp::DevJournal> journal;
  mcp::ToolRegistry registry;
  mcp::ToolCaller caller;
  const mcp::McpProtocol protocol;

 private:
  std::vector<mcp::CoreTool> make_core_tools(const Services& services) const;
  awaitable<qv_sdk::text::JsonArray> list_tools();
  awaitable<std::string> instructions();
  std::shared_ptr<const qv_sdk::Manifest> manifest(std::string_view plugin_id) const;

  plugins::PluginRegistry& plugins_;
  loop::ThreadPool& pool_;
  const plugins::ToolWorkers::Make make_separate_worker_;
  const mcp::Command bridge_;
  loop::Mutex connect_mutex_;
  const mcp::Words words_;
};

}  // namespace qv_core::agent
