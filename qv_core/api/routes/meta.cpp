/*
 * Answers questions about the core itself: its health, build, capabilities, defaults and updates.
 * The handlers keep no state of their own; they read the call's context or its services.
 */
#include "qv_core/about.hpp"
#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/api/services.hpp"

namespace qv_core::api {

using qv_sdk::text::JsonObject;

JsonObject health(const Call& call) {
  JsonObject response{{"status", "ok"}};
  // An empty tag leaves the member out, so the answer is then just {"status": "ok"}.
  if (!call.context.health_tag.empty()) {
    response.set("tag", call.context.health_tag);
  }
  return response;
}

JsonObject about_this_build(const Call& call) { return about(call.services.lifetime.read()); }

awaitable<JsonObject> capabilities(const Call& call) { return call.services.capabilities(); }

JsonObject defaults(const Call& call) {
  CoreServices& services = call.services;
  return {
      {"downloads_dir", services.downloads().in_force.string()},
      {"project_subfolders", services.project_subfolders()},
      {"projects_dir", services.paths.projects_dir.string()},
      {"max_runs", services.runs.max_runs()},
  };
}

JsonObject update_status(const Call& call) { return call.services.updates.status(); }

awaitable<JsonObject> check_updates(const Call& call) {
  // Awaited before the status is read, so the status isn't taken while the check is still running.
  co_await call.services.updates.check_now();
  co_return call.services.updates.status();
}

}  // namespace qv_core::api
