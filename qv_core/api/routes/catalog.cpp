/*
 * Checks requests about recipes, and hands them to the catalogue, the project recipes or the
 * submitter. Routes for a project first make sure that it exists, and routes with a body first
 * check its types, so a refused request never reaches those services. Where there is nothing to
 * tell, the answer is an empty 204.
 */
#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/api/services.hpp"

namespace qv_core::api {

using qv_sdk::text::Json;
using qv_sdk::text::JsonObject;

namespace {

/// Throws HttpError 404 if the project doesn't exist. These routes quote its id, unlike the others.
void expect_project(const Call& call, const std::string& id) {
  try {
    // Called only for its exception; the project itself isn't used.
    call.services.projects.get(id);
  } catch (const UnknownProject& refusal) {
    throw http::HttpError(404, refusal.what());
  }
}

}  // namespace

awaitable<JsonObject> catalog_status(const Call& call) { return call.services.catalog.status(); }

awaitable<JsonObject> project_catalog(const Call& call, std::string project_id) {
  // This function isn't a coroutine, so the check runs at the call itself, before there is
  // anything to await.
  expect_project(call, project_id);
  return call.services.project_recipes.recipe_of(std::move(project_id));
}

awaitable<http::Response> signal_catalog(const Call& call, std::string project_id) {
  expect_project(call, project_id);
  co_await call.services.project_recipes.signal(std::move(project_id));
  co_return http::Response{204};
}

awaitable<http::Response> request_recipe(const Call& call, JsonObject body) {
  const Json& url = body["url"];
  const Json& description = body["description"];
  // A null description passes, while a number, for example, gets 422.
  if (!url.is<std::string>() || !(description.is_null() || description.is<std::string>())) {
    throw http::HttpError(422, "url is required, and description is text when given");
  }
  co_await call.services.submitter.request(url.as<std::string>(), optional_text(description));
  co_return http::Response{204};
}

awaitable<JsonObject> catalog_install(const Call& call, JsonObject body) {
  // Both pointers lead into `body`, which this coroutine owns, so they stay valid across the wait
  // below. Nothing may move those members out before the answer is made.
  const auto* const plugin_id = body["plugin"].get_if<std::string>();
  const auto* const entry = body["entry"].get_if<std::string>();
  if (plugin_id == nullptr || entry == nullptr) {
    throw http::HttpError(422, "plugin and entry are required, as text");
  }
  co_await call.services.catalog.install(*plugin_id, *entry);
  co_return JsonObject{{"plugin", *plugin_id}, {"entry", *entry}};
}

}  // namespace qv_core::api
