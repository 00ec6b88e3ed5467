/*
 * Adds readable texts to a run's JSON. `shown_run` finds the run's plug-in and leaves the rest to
 * `localised_run`, which changes its own copy of the payload and returns it.
 */
#include "qv_core/api/run_form.hpp"

#include "qv_core/api/services.hpp"
#include "qv_core/api/strings.hpp"

namespace qv_core::api {

using namespace qv_sdk::text;

JsonObject localised_run(const qv_sdk::Manifest* manifest, JsonObject payload, std::string_view locale) {
  const auto words_for = [&](const Json& key, const Json& params) {
    return render(manifest, optional_text(key).value_or(""), or_empty<JsonObject>(params), locale);
  };
  // The payload must have `rows` as an array, since both pointers are used directly.
  for (Json& row : *payload.find("rows")->get_if<JsonArray>()) {
    if (row["source"] == Json("plugin")) {  // the interface translates the core's own rows
      row.get_if<JsonObject>()->set("text", words_for(row["label"], row["params"]));
    }
  }
  const Json& params = payload["error_params"];
  const Json error = run::failure_text_key(payload["error_key"], params);
  // Without an error the member is still set, to null.
  payload.set("error_text", is_true(error) ? Json(words_for(error, params)) : Json());
  return payload;
}

JsonObject shown_run(const CoreServices& core, JsonObject payload, std::string_view locale) {
  // Looked up before `payload` is moved away. `plugin` then holds the manifest while the call uses
  // its raw pointer.
  const auto plugin = core.plugins.find(optional_text(payload["plugin_id"]).value_or(""));
  return localised_run(plugin ? plugin->manifest.get() : nullptr, std::move(payload), locale);
}

}  // namespace qv_core::api
