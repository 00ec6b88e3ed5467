#pragma once

#include "qv_core/api/router.hpp"

/// What the interface shows of the AI agent, and what a person does about it there.
namespace qv_core::api {

/// What an AI app must start to reach this core.
qv_sdk::text::JsonObject agent_connection(const Call& call);

/// Puts that into the app's own settings. The app's name is all that a request decides.
awaitable<qv_sdk::text::JsonObject> connect_ai_app(const Call& call, std::string client);

qv_sdk::text::JsonObject agent_state(const Call& call);
awaitable<qv_sdk::text::JsonObject> stop_agent(const Call& call);
qv_sdk::text::JsonObject resume_agent(const Call& call);

awaitable<qv_sdk::text::JsonObject> agent_activity(const Call& call, std::optional<std::int64_t> since,
                                                   std::string locale, std::int64_t limit);
qv_sdk::text::JsonObject clear_agent_activity(const Call& call);

}  // namespace qv_core::api
