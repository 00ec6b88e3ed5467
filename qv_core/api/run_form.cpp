#include "qv_core/api/run_form.hpp"

#include "qv_core/api/services.hpp"
#include "qv_core/api/strings.hpp"

namespace qv_core::api {

using namespace qv_sdk::text;

JsonObject localised_run(const qv_sdk::Manifest* manifest, const JsonObject& payload, std::string_view locale) {
  const auto words_for = [&](const Json& key, const Json& params) {
    return render(manifest, optional_text(key).value_or(""), or_empty<JsonObject>(params), locale);
  };
  const auto in_words = [&](const Json& row) -> Json {
    if (row["source"] != Json("plugin")) {
      return row;  // the interface has the words for the core's own
    }
    JsonObject worded = row.as<JsonObject>();
    worded.set("text", words_for(row["label"], row["params"]));
    return worded;
  };
  JsonObject run = payload;
  run.set("rows", array_of(payload["rows"].as<JsonArray>(), in_words));
  run.set("error_text",
          is_true(payload["error_key"]) ? Json(words_for(payload["error_key"], payload["error_params"])) : Json());
  return run;
}

JsonObject shown_run(const CoreServices& core, const JsonObject& payload, std::string_view locale) {
  const auto plugin = core.plugins.find(optional_text(payload["plugin_id"]).value_or(""));
  return localised_run(plugin ? plugin->manifest.get() : nullptr, payload, locale);
}

}  // namespace qv_core::api
