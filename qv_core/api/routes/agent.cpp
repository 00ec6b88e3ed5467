/*
 * Handlers that connect AI apps to the core, stop and resume the agent, and show or clear its
 * activity. Each reaches the agent service through the call and formats what it returns. Stopping
 * and resuming both answer with the agent's state, read after the change.
 */
#include <algorithm>

#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/api/services.hpp"
#include "qv_core/platform/process.hpp"
#include "qv_sdk/text/quote.hpp"

namespace qv_core::api {

using qv_sdk::text::Json;
using qv_sdk::text::JsonArray;
using qv_sdk::text::JsonObject;

JsonObject agent_connection(const Call& call) {
  const mcp::Command& bridge = call.services.agent.bridge_command();
  return {
      {"command", bridge.command}, {"args", qv_sdk::text::array_of(bridge.args)}, {"platform", platform::os_name()}};
}

awaitable<JsonObject> connect_ai_app(const Call& call, std::string client) {
  // Checked before the service is asked, so a client outside `mcp::CLIENTS` gets a 404 and no
  // settings file is touched.
  if (std::ranges::find(mcp::CLIENTS, client) == mcp::CLIENTS.end()) {
    throw http::HttpError(404, "no settings file is known for " + qv_sdk::text::quote(client));
  }
  const mcp::Added added = co_await call.services.agent.connect(std::move(client));
  co_return JsonObject{{"file", added.file.string()},
                       {"changed", added.changed},
                       {"backup", added.backup ? Json(added.backup->string()) : Json()}};
}

JsonObject agent_state(const Call& call) { return call.services.agent.state.to_dict(); }

awaitable<JsonObject> stop_agent(const Call& call) {
  // Has to be awaited before the state is read, or the response could show the agent as it was
  // before the stop.
  co_await call.services.agent.stop();
  co_return agent_state(call);
}

JsonObject resume_agent(const Call& call) {
  call.services.agent.resume();
  return agent_state(call);
}

awaitable<JsonObject> agent_activity(const Call& call, std::optional<std::int64_t> since, std::string locale,
                                     std::int64_t limit) {
  agent::AgentService& agent = call.services.agent;
  JsonArray rows = co_await agent.rows(since, std::move(locale), limit);
  co_return JsonObject{{"rows", std::move(rows)}, {"up_to", agent.activity.up_to()}};
}

JsonObject clear_agent_activity(const Call& call) {
  agent::AgentActivity& activity = call.services.agent.activity;
  // Clears first, so that `up_to` in the response is the value after the clearing.
  const std::int64_t cleared = activity.clear();
  return {{"cleared", cleared}, {"up_to", activity.up_to()}};
}

}  // namespace qv_core::api
