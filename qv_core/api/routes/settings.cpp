/*
 * Turns the settings schema and stored values of each owner into a form for the settings dialog,
 * and saves or resets values on request. Reading calls `owner_dict` once per owner, which also
 * reports where the running core departs from the form. Writing goes through
 * `core.settings_saver`, and the reply is read from the store afterwards, so it shows what is
 * stored and not what was sent.
 */
#include "qv_core/api/forms.hpp"
#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/api/services.hpp"
#include "qv_core/settings/core_sections.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_core::api {
namespace {

namespace text = qv_sdk::text;
using text::array_of;
using text::Json;
using text::JsonArray;
using text::JsonObject;

/// Returns the values in force where they differ from the form's: a new port applies only from the next start.
JsonObject in_force(const CoreServices& core, std::string_view owner, const JsonObject& values) {
  // Only the core has a port. If the form holds 9000 while `core.port` is 8000, the result is the
  // port with 8000; if the two are equal, it is empty.
  const bool differs = owner == settings::CORE && !equal_by_value(values[settings::PORT], core.port);
  return differs ? JsonObject{{settings::PORT, core.port}} : JsonObject();
}

/// Returns the settings that a person can't change, with the reasons.
JsonObject read_only(const CoreServices& core, std::string_view owner) {
  const DownloadsRoot downloads = core.downloads();
  // `downloads.read_only` serves as both the condition and the reason that is shown, so without a
  // reason the folder counts as changeable.
  if (owner != settings::CORE || !downloads.read_only) {
    return {};
  }
  return {
      {settings::DOWNLOADS_DIR, JsonObject{{"value", downloads.in_force.string()}, {"reason", downloads.read_only}}}};
}

JsonObject owner_dict(const CoreServices& core, const std::string& owner, const settings::OwnedSchema& schema,
                      std::string_view locale) {
  std::string_view plugin_id = owner;
  // `consume_prefix` shortens `plugin_id` in place, so the lookup gets the bare id. An owner
  // without the prefix, or whose plug-in isn't found, gets a null name and no translations of its
  // own.
  const auto plugin =
      text::consume_prefix(plugin_id, qv_sdk::messages::PLUGIN_OWNER) ? core.plugins.find(plugin_id) : std::nullopt;
  const settings::Values values = core.settings.store().declared_for(owner);
  const Translations words{plugin ? &plugin->manifest->i18n : nullptr, locale};
  // Secrets go to the sections alone; the `values` member below has just the open ones.
  const auto filled = [&](const auto& section) { return section_dict(section, words, values.secret); };
  return {
      {"owner", owner},
      {"name", plugin ? Json(plugin->manifest->display_name(locale)) : Json()},
      {"values", values.open},
      {"in_force", in_force(core, owner, values.open)},
      {"read_only", read_only(core, owner)},
      {"sections", array_of(schema.sections, filled)},
  };
}

}  // namespace

JsonObject read_settings(const Call& call, std::string locale) {
  const CoreServices& core = call.services;
  return {{"owners", array_of(core.settings.store().registry().schemas(), [&](const auto& declared) {
             return owner_dict(core, declared.first, declared.second, locale);
           })}};
}

awaitable<JsonObject> write_settings(const Call& call, std::string owner, JsonObject body) {
  CoreServices& core = call.services;
  // Points into `body`, which the coroutine owns as a by-value parameter, so the pointer stays
  // valid across the `co_await`.
  const auto* const values = body["values"].get_if<JsonObject>();
  if (values == nullptr) {
    throw http::HttpError(400, "values must be an object");
  }
  const settings::Keys changed = co_await core.settings_saver.apply_settings(owner, *values);
  co_return JsonObject{{"changed", array_of(changed)}, {"values", core.settings.store().declared_for(owner).open}};
}

awaitable<JsonObject> reset_setting(const Call& call, std::string owner, JsonObject body) {
  CoreServices& core = call.services;
  co_await core.settings_saver.reset(owner, text_member(body["key"]));
  co_return JsonObject{{"values", core.settings.store().declared_for(owner).open}};
}

}  // namespace qv_core::api
