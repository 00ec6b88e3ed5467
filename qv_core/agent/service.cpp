/*
 * Builds the parts that serve an agent, ties them together and offers the interface's operations
 * on top. An agent's call enters through the protocol and goes with the client's name to the
 * caller, which has the registry, the workers, the state and the activity at hand. The parts hold
 * references to one another and to the objects named in `Services`, so those objects must outlive
 * this one. Connecting an app and wording the rows happen in the thread pool, while plug-ins are
 * looked up beforehand, outside it.
 */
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
ipc::RpcHandler refuse_installs(ipc::RpcHandler answer) {
  // The name is compared before the moves, since `answer` takes it over. The exception comes when
  // the request is made, so a tool that never asks for an installation runs as usual.
  return [answer = std::move(answer)](std::string method, JsonObject params) {
    if (method == qv_sdk::requests::CATALOG_INSTALL) {
      throw std::runtime_error(method + " has nowhere to go while a recipe is checked");
    }
    return answer(std::move(method), std::move(params));
  };
}

using HandlerFor = std::function<ipc::RpcHandler(const std::string& plugin_id)>;

plugins::ToolWorkers::Make worker_factory(const AgentService::Services& services, HandlerFor rpc_for) {
  // The factory keeps its own copy of `services`, but the references in it still point to the same
  // objects. `rpc_for` runs anew for each worker, with the id of that worker's plug-in.
  return [services, rpc_for = std::move(rpc_for)](const plugins::ToolWorkers::Plugin& plugin) {
    // `home_dir` is a function that may run later, so it carries copies of the paths and the id.
    // `catalog_dir` is settled right here.
    return std::make_shared<plugins::ToolWorker>(
        plugin, plugins::ToolWorker::Options{
                    .executor = services.executor,
                    .pool = services.pool,
                    .rpc_handler = rpc_for(plugin->id),
                    .home_dir = [paths = services.paths, id = plugin->id] { return paths.home_dir(id); },
                    .catalog_dir = services.paths.catalog_dir(plugin->id),
                    .engines = services.engines});
  };
}

/// Returns the function that notes each call in the journal. Empty without a journal.
std::function<void(const JsonObject&)> journal_recorder(const std::optional<mcp::DevJournal>& journal) {
  if (!journal) {
    return nullptr;
  }
  // Refers to the journal inside the service's member instead of copying it, so this function must
  // not be called once the service is gone.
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

// Members are initialised in the order of the header. `plugins_` and `pool_` come after the
// registry and the caller, which is why those two take `services.plugins` and `services.pool`
// instead. The functions that capture `this` must not run before the constructor is done, as they
// may reach members that don't exist yet.
AgentService::AgentService(const Services& services)
    : state(services.core_db, services.events, services.executor, services.clock),
      activity(services.core_db, services.events),
      workers(services.executor, worker_factory(services, services.rpc_for)),
      journal(services.journal ? std::optional<mcp::DevJournal>(*services.journal) : std::nullopt),
      registry(
          make_core_tools(services), [&plugins = services.plugins] { return plugins.installed(); }, workers,
          services.executor, services.pool),
      caller({.registry = registry,
              .workers = workers,
              .state = state,
              .activity = activity,
              .pool = services.pool,
              .browser_available = services.browser,
              .locale =
                  [language = services.language] {
                    // Asked anew each time, so a change of language needs no restart. While the
                    // person hasn't chosen, "" becomes English.
                    const std::string chosen = language();
                    return chosen.empty() ? std::string(qv_sdk::i18n::ENGLISH) : chosen;
                  },
              .changed = services.changed,
              .journal = journal_recorder(journal)}),
      protocol({.list_tools = [this] { return list_tools(); },
                .call_tool =
                    [this](std::string name, JsonObject arguments, std::string client) {
                      return caller.call(std::move(name), std::move(arguments), {.client = std::move(client)});
                    },
                .instructions = [this] { return instructions(); },
                .is_complete = [this] { return registry.is_complete(); },
                .on_hello = [this] { state.note_hello(); }}),
      plugins_(services.plugins),
      pool_(services.pool),
      make_separate_worker_(worker_factory(
          services, [rpc_for = services.rpc_for](const auto& id) { return refuse_installs(rpc_for(id)); })),
      bridge_(mcp::shim_command(services.paths.install_dir)),
      words_(services.words) {}

// Runs while `registry` is being initialised, so it may read only members declared before that
// one, as `journal` is. All else comes from `services`.
std::vector<mcp::CoreTool> AgentService::make_core_tools(const Services& services) const {
  std::vector<mcp::CoreTool> tools = mcp::core_tools(
      {.pool = services.pool,
       .ask = services.ask,
       .matching = [&plugins = services.plugins](std::string_view source) { return plugins.candidates_for(source); },
       .words = services.words,
       .window = services.window,
       .browser = services.browser,
       .language = services.language});
  if (journal) {
    tools.push_back(journal->tool());
  }
  return tools;
}

awaitable<JsonArray> AgentService::list_tools() {
  co_return qv_sdk::text::array_of(co_await registry.tools(mcp::Audience::AGENT),
                                   [](const mcp::Tool& tool) { return mcp::wire_tool(tool->declaration); });
}

awaitable<std::string> AgentService::instructions() { co_return mcp::compose(co_await registry.instructions()); }

std::shared_ptr<const qv_sdk::Manifest> AgentService::manifest(std::string_view plugin_id) const {
  // The shared pointer keeps the manifest alive for whoever still works with it after a reload. An
  // unknown id gives null.
  const auto installed = plugins_.find(plugin_id);
  return installed ? installed->manifest : nullptr;
}

awaitable<void> AgentService::stop() {
  // A coroutine, so that an exception from `state.stop()`, which throws if the database can't
  // store the stop, arises inside `finally`, and the workers are ended all the same. The lambda
  // needs a name: the coroutine reaches `this` through it, so it must live until the wait is over.
  const auto refuse_calls = [this]() -> awaitable<void> {
    state.stop();  // first, so that none reaches a worker that ends
    co_return;
  };
  co_await loop::finally(refuse_calls(), [this] { return workers.stop_all(); });
}

awaitable<mcp::CallOutcome> AgentService::call_in_own_worker(std::string plugin_id, std::string tool,
                                                             JsonObject arguments) {
  mcp::Caller core_caller{.audience = mcp::Audience::CORE, .plugin_id = plugin_id};
  const auto plugin = plugins_.find(plugin_id);
  // A plug-in must be found before its manifest is read, hence the order of the tests. If one
  // fails, no worker is started.
  if (!plugin || !plugin->usable() || !plugin->manifest->offers_tools) {
    co_return co_await caller.call(std::move(tool), std::move(arguments), std::move(core_caller));  // which refuses it
  }
  // The worker must be in `core_caller` before that is moved into the call. The local pointer
  // keeps hold of it for the cleanup, which ends it even if the call throws.
  const auto worker = core_caller.worker = make_separate_worker_(plugin->manifest);
  co_return co_await loop::finally(caller.call(std::move(tool), std::move(arguments), std::move(core_caller)),
                                   [&] { return worker->stop(); });
}

awaitable<mcp::Added> AgentService::connect(std::string client) {
  // Held until the coroutine ends, so also during the work in the pool. Two requests at once
  // therefore run one after the other, and neither changes an app's settings under the other.
  const loop::Mutex::Lock lock(connect_mutex_);
  co_await lock.acquire();
  co_return co_await pool_.run([client = std::move(client), bridge = bridge_, folders = mcp::Folders::here()] {
    return mcp::add_server(client, bridge, folders, platform::os_name());
  });
}

awaitable<JsonArray> AgentService::rows(std::optional<std::int64_t> since, std::string locale, std::int64_t limit) {
  std::vector<std::pair<StoredRow, std::shared_ptr<const qv_sdk::Manifest>>> rows;
  for (StoredRow& row : activity.rows_since(since, limit)) {
    // Looked up before the row is moved from, and outside the pool, whose threads then need only
    // the manifests held in the pairs. A row without a plug-in, or whose plug-in has gone, gets
    // null. With rows 41 to 43, `since` 40 and `limit` 2, the pairs are those of 41 and 42.
    auto plugin_manifest = row.row.plugin ? manifest(*row.row.plugin) : nullptr;
    rows.emplace_back(std::move(row), std::move(plugin_manifest));
  }
  co_return co_await pool_.run([rows = std::move(rows), words = words_, locale = std::move(locale)] {
    return qv_sdk::text::array_of(rows, [&](const auto& each) {
      const auto& [row, plugin_manifest] = each;
      return row_dict(row, words(plugin_manifest.get(), row.row.line_key, row.row.line_params, locale));
    });
  });
}

void AgentService::plugins_reloaded() {
  registry.forget();
  // The lookup runs against the plug-ins as they are after the reload, and gives null for one that
  // was removed.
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
