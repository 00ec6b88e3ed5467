#include "qv_core/agent/service.hpp"

#include "qv_core/mcp/instructions.hpp"
#include "qv_core/platform/process.hpp"
#include "qv_sdk/loop/closing.hpp"
#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/requests.hpp"

namespace qv_core::agent {
namespace {

using qv_sdk::text::JsonArray;
using qv_sdk::text::JsonObject;

/// Refuses to install recipes, for a tool that checks one which is being installed: if it asked for that very recipe,
/// it would wait for itself.
ipc::RpcHandler without_installs(ipc::RpcHandler answer) {
  return [answer = std::move(answer)](std::string method, JsonObject params) {
    if (method == qv_sdk::requests::CATALOG_INSTALL) {
      throw std::runtime_error(method + " has nowhere to go while a recipe is checked");
    }
    return answer(std::move(method), std::move(params));
  };
}

using AnswersFor = std::function<ipc::RpcHandler(const std::string& plugin_id)>;

plugins::ToolWorkers::Make maker(const AgentService::Services& core, AnswersFor rpc_for) {
  return [core, rpc_for = std::move(rpc_for)](const plugins::ToolWorkers::Plugin& plugin) {
    return std::make_shared<plugins::ToolWorker>(
        plugin,
        plugins::ToolWorker::Options{.executor = core.executor,
                                     .pool = core.pool,
                                     .rpc_handler = rpc_for(plugin->id),
                                     .home_dir = [paths = core.paths, id = plugin->id] { return paths.home_dir(id); },
                                     .catalog_dir = core.paths.catalog_dir(plugin->id),
                                     .engines = core.engines});
  };
}

/// Returns the function that notes each call in the journal. Empty without a journal.
std::function<void(const JsonObject&)> note_in(const std::optional<mcp::DevJournal>& journal) {
  if (!journal) {
    return nullptr;
  }
  return [&journal = *journal](const JsonObject& call) { journal.record(call); };
}

JsonObject row_dict(const StoredRow& stored, std::string line) {
  const ActivityRow& row = stored.row;
  return {
      {"seq", stored.seq},        {"at", stored.at},
      {"client", row.client},     {"plugin", row.plugin},
      {"tool", row.tool},         {"outcome", row.outcome},
      {"code", row.code},         {"line", std::move(line)},
      {"line_key", row.line_key}, {"line_params", row.line_params},
      {"site", row.site},         {"off_site", row.off_site},
      {"page", row.page},         {"ask", row.ask},
  };
}

}  // namespace

AgentService::AgentService(const Services& core)
    : state(core.core_db, core.events, core.executor, core.clock),
      activity(core.core_db, core.events),
      workers(core.executor, maker(core, core.rpc_for)),
      journal(core.journal ? std::optional<mcp::DevJournal>(*core.journal) : std::nullopt),
      registry(
          own_tools(core), [&plugins = core.plugins] { return plugins.installed(); }, workers, core.executor,
          core.pool),
      caller({.registry = registry,
              .workers = workers,
              .state = state,
              .activity = activity,
              .pool = core.pool,
              .browser_available = core.browser,
              .locale =
                  [language = core.language] {
                    const std::string chosen = language();
                    return chosen.empty() ? std::string(qv_sdk::i18n::ENGLISH) : chosen;
                  },
              .changed = core.changed,
              .journal = note_in(journal)}),
      protocol({.list_tools = [this] { return listed(); },
                .call_tool =
                    [this](std::string name, JsonObject arguments, std::string client) {
                      return caller.call(std::move(name), std::move(arguments), {.client = std::move(client)});
                    },
                .instructions = [this] { return instructions(); },
                .is_complete = [this] { return registry.is_complete(); },
                .on_hello = [this] { state.note_hello(); }}),
      plugins_(core.plugins),
      pool_(core.pool),
      make_apart_(maker(core, [rpc_for = core.rpc_for](const auto& id) { return without_installs(rpc_for(id)); })),
      bridge_(mcp::shim_command(core.paths.install_dir)),
      words_(core.words) {}

std::vector<mcp::CoreTool> AgentService::own_tools(const Services& core) const {
  std::vector<mcp::CoreTool> tools = mcp::core_tools(
      {.pool = core.pool,
       .ask = core.ask,
       .matching = [&plugins = core.plugins](std::string_view source) { return plugins.candidates_for(source); },
       .words = core.words,
       .window = core.window,
       .browser = core.browser,
       .language = core.language});
  if (journal) {
    tools.push_back(journal->tool());
  }
  return tools;
}

awaitable<JsonArray> AgentService::listed() {
  co_return qv_sdk::text::array_of(co_await registry.tools(mcp::Audience::AGENT),
                                   [](const mcp::Tool& tool) { return mcp::wire_tool(tool->declaration); });
}

awaitable<std::string> AgentService::instructions() { co_return mcp::compose(co_await registry.instructions()); }

std::shared_ptr<const qv_sdk::Manifest> AgentService::manifest(std::string_view plugin_id) const {
  const auto installed = plugins_.find(plugin_id);
  return installed ? installed->manifest : nullptr;
}

awaitable<void> AgentService::stop() {
  const auto refuse_calls = [this]() -> awaitable<void> {
    state.stop();  // first, so that none reaches a worker that ends
    co_return;
  };
  co_await loop::finally(refuse_calls(), [this] { return workers.stop_all(); });
}

awaitable<mcp::CallOutcome> AgentService::ask_apart(std::string plugin_id, std::string tool, JsonObject arguments) {
  mcp::Caller core{.audience = mcp::Audience::CORE, .plugin_id = plugin_id};
  const auto plugin = plugins_.find(plugin_id);
  if (!plugin || !plugin->usable() || !plugin->manifest->offers_tools) {
    co_return co_await caller.call(std::move(tool), std::move(arguments), std::move(core));  // which refuses it
  }
  const auto worker = core.worker = make_apart_(plugin->manifest);
  co_return co_await loop::finally(caller.call(std::move(tool), std::move(arguments), std::move(core)),
                                   [&] { return worker->stop(); });
}

awaitable<mcp::Added> AgentService::connect(std::string client) {
  const loop::Mutex::Lock lock(connect_mutex_);
  co_await lock.acquire();
  co_return co_await pool_.run([client = std::move(client), bridge = bridge_, folders = mcp::Folders::here()] {
    return mcp::add_server(client, bridge, folders, platform::os_name());
  });
}

awaitable<JsonArray> AgentService::rows(std::optional<std::int64_t> since, std::string locale, std::int64_t limit) {
  std::vector<std::pair<StoredRow, std::shared_ptr<const qv_sdk::Manifest>>> rows;
  for (StoredRow& row : activity.rows_since(since, limit)) {
    auto of_plugin = row.row.plugin ? manifest(*row.row.plugin) : nullptr;
    rows.emplace_back(std::move(row), std::move(of_plugin));
  }
  co_return co_await pool_.run([rows = std::move(rows), words = words_, locale = std::move(locale)] {
    return qv_sdk::text::array_of(rows, [&](const auto& each) {
      const auto& [row, of_plugin] = each;
      return row_dict(row, words(of_plugin.get(), row.row.line_key, row.row.line_params, locale));
    });
  });
}

void AgentService::plugins_reloaded() {
  registry.forget();
  workers.retire_changed([this](std::string_view plugin_id) { return manifest(plugin_id); });
}

awaitable<void> AgentService::close() {
  return loop::close_in_order({
      {"the tool workers", [this] { return workers.close(); }},
      {"the questions for tools", [this] { return registry.close(); }},
      {"the watch over the agent", [this] { return state.close(); }},
  });
}

}  // namespace qv_core::agent
