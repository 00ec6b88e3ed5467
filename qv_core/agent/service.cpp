#include "qv_core/agent/service.hpp"

#include "qv_sdk/loop/closing.hpp"

namespace qv_core::agent {
namespace {

plugins::ToolWorkers::Make maker(const AgentService::Surroundings& core) {
  return [core](const plugins::ToolWorkers::Plugin& plugin) {
    return std::make_shared<plugins::ToolWorker>(
        plugin,
        plugins::ToolWorker::Options{.executor = core.executor,
                                     .pool = core.pool,
                                     .rpc_handler = core.rpc_for(plugin->id),
                                     .home_dir = [paths = core.paths, id = plugin->id] { return paths.home_dir(id); },
                                     .catalog_dir = core.paths.catalog_dir(plugin->id),
                                     .engines = core.engines});
  };
}

}  // namespace

AgentService::AgentService(const Surroundings& core)
    : state(core.core_db, core.events, core.executor, core.clock),
      activity(core.core_db, core.events),
      workers(core.executor, maker(core)),
      registry(
          {}, [&plugins = core.plugins] { return plugins.installed(); }, workers, core.executor, core.pool),
      caller({.registry = registry,
              .workers = workers,
              .state = state,
              .activity = activity,
              .pool = core.pool,
              .browser_available = core.browser_available,
              .locale = core.language,
              .changed = core.changed}),
      plugins_(core.plugins) {
  core.events.provide([this] { return state.snapshot(); });
}

void AgentService::plugins_reloaded() {
  registry.forget();
  workers.retire_changed([this](std::string_view plugin_id) {
    const auto installed = plugins_.find(plugin_id);
    return installed ? installed->manifest : nullptr;
  });
}

awaitable<void> AgentService::close() {
  return loop::close_in_order({
      {"the tool workers", [this] { return workers.close(); }},
      {"the questions for tools", [this] { return registry.close(); }},
      {"the watch over the agent", [this] { return state.close(); }},
  });
}

}  // namespace qv_core::agent
