#include <algorithm>

#include "qv_core/api/forms.hpp"
#include "qv_core/api/project_form.hpp"
#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/api/services.hpp"
#include "qv_core/api/strings.hpp"
#include "qv_core/sources.hpp"
#include "qv_sdk/commands.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::api {
namespace {

namespace text = qv_sdk::text;
using plugins::InstalledPlugin;
using qv_sdk::commands::sections_in;
using text::array_of;
using text::Json;
using text::JsonArray;
using text::JsonMember;
using text::JsonObject;

/// Returns how a site's addresses contain a phrase, in the one shape that the search dialog reads, or null if it can't
/// be read. The pattern isn't checked, since only the interface runs it.
Json phrase_dict(const Json& phrase) {
  const auto members = text::or_empty<JsonObject>(phrase);
  const Json& pattern = members["pattern"];
  const Json space = members.contains("space") ? members["space"] : "";
  const bool is_readable = pattern.is<std::string>() && is_true(pattern) && space.is<std::string>();
  return is_readable ? Json(JsonObject{{"pattern", pattern}, {"space", space}}) : Json();
}

/// Returns the tile for an offer, or null if the offer lacks an id or an address.
Json tile_dict(const InstalledPlugin& plugin, const qv_sdk::i18n::Tables& words, const JsonObject& offer,
               std::string_view locale) {
  const std::string id = text_or_empty(offer["id"]);
  const std::string home = text_or_empty(offer["home"]);
  if (id.empty() || home.empty()) {
    return {};
  }
  const std::string key = text_or_empty(offer["label"]);
  const std::string_view label = key.empty() ? "" : resolve(words, key, locale).value_or("");
  JsonObject tile{
      {"plugin_id", plugin.id()},
      {"id", id},
      {"home", home},
      {"label", label.empty() ? plugin.manifest->display_name(locale) : std::string(label)},
  };
  tile.set_present({{"phrase", phrase_dict(offer["phrase"])}});
  if (const Json& entry = offer["catalog_entry"]; entry.is<std::string>() && is_true(entry)) {
    tile.set("catalog_entry", entry);
  }
  return tile;
}

/// Returns those of the values that are among the field's options. A plug-in may say which of them an address offers,
/// but never add one, since it couldn't be stored.
JsonArray allowed_values(const qv_sdk::SettingField& field, const Json& values) {
  JsonArray result;
  for (const Json& value : text::or_empty<JsonArray>(values)) {
    const auto is_it = [&](const Json& option) { return equal_by_value(option["value"], value); };
    if (std::ranges::any_of(field.options, is_it)) {
      result.emplace_back(to_text(value));
    }
  }
  return result;
}

/// Returns the verdict without the values that the plug-in's manifest doesn't allow. A field for which none is left
/// keeps all its options.
JsonObject without_unknown_values(JsonObject verdict, const qv_sdk::Manifest& manifest) {
  const auto* const offered = verdict["available_values"].get_if<JsonObject>();
  if (offered == nullptr) {
    return verdict;
  }
  JsonObject result;
  const std::vector<qv_sdk::SettingField> fields = manifest.settings_fields();
  for (const auto& [id, values] : *offered) {
    const auto field = std::ranges::find(fields, id, &qv_sdk::SettingField::id);
    if (JsonArray allowed = field == fields.end() ? JsonArray() : allowed_values(*field, values); !allowed.empty()) {
      result.set(id, std::move(allowed));
    }
  }
  result.empty() ? verdict.erase("available_values") : verdict.set("available_values", std::move(result));
  return verdict;
}

/// Returns the remembered settings from which a new project of the plug-in starts.
JsonObject offered_settings(const CoreServices& core, const InstalledPlugin& plugin) {
  return core.remembered_settings.offered(plugin.id(), plugin.manifest->settings_fields());
}

void set_if_any(JsonObject& form, std::string_view name, JsonObject members) {
  if (!members.empty()) {
    form.set(name, std::move(members));
  }
}

JsonObject candidate_dict(const questions::Candidate& candidate, const JsonObject& remembered,
                          std::string_view locale) {
  const auto& [plugin, verdict] = candidate;
  JsonObject form{{"plugin", plugin_dict(plugin, locale)}};
  form.update(without_unknown_values(verdict, *plugin.manifest));
  if (const auto* const params = verdict["params"].get_if<JsonObject>()) {
    form.set("params", hide_logins(*params));
  }
  if (const std::string key = text_or_empty(verdict["error_key"]); !key.empty()) {
    form.set("text", render(plugin.manifest.get(), key, text::or_empty<JsonObject>(verdict["params"]), locale));
  }
  set_if_any(form, "remembered_settings", remembered);
  return form;
}

/// Returns whether a remembered answer may be shown in the form: not if the form's field for it is secret or isn't to
/// be remembered.
bool may_be_shown(const qv_sdk::AskAbout& plugin_form, std::string_view section_id, std::string_view field_id) {
  return std::ranges::none_of(plugin_form.sections, [&](const qv_sdk::SettingSection& section) {
    return section.id == section_id && std::ranges::any_of(section.fields, [&](const qv_sdk::SettingField& field) {
             return field.id == field_id && (field.is_secret() || !field.remember);
           });
  });
}

/// Returns the answers to show in the form, by section. Includes those of fields that the form lacks now: it may have
/// them again after another choice.
JsonObject remembered_answers(const std::map<std::string, settings::Values>& stored,
                              const qv_sdk::AskAbout& plugin_form) {
  return text::object_of(stored, [&](const std::string& section_id, const settings::Values& answers) {
    std::vector<JsonMember> visible;
    std::ranges::copy_if(answers.open, std::back_inserter(visible),
                         [&](const JsonMember& answer) { return may_be_shown(plugin_form, section_id, answer.name); });
    return JsonObject(std::move(visible));
  });
}

/// Returns the secret answers by section. No form is given these.
JsonObject secrets_in(const std::map<std::string, settings::Values>& answers) {
  std::vector<JsonMember> sections;
  for (const auto& [id, section] : answers) {
    if (!section.secret.empty()) {
      sections.push_back({id, section.secret});
    }
  }
  return JsonObject(std::move(sections));
}

/// Returns the answers that a person has given in the form so far, completed with the stored secrets, which the form
/// doesn't know. A secret that the person has typed replaces the stored one.
JsonObject with_secrets(JsonObject secrets, const JsonObject& form_answers) {
  secrets.update(text::object_of(form_answers, [&](const std::string& id, const Json& sent) {
    auto answers = text::or_empty<JsonObject>(secrets[id]);
    answers.update(sent.as<JsonObject>());
    return answers;
  }));
  return secrets;
}

/// Removes the stored secrets from the defaults of the form. A plug-in may offer what it was told as a default, even
/// for a field that isn't secret.
void hide_secrets(qv_sdk::AskAbout& plugin_form, const std::map<std::string, settings::Values>& stored) {
  const auto is_secret = [&](const Json& value) {
    return value.is<std::string>() && is_true(value) && std::ranges::any_of(stored, [&](const auto& section) {
             return std::ranges::find(section.second.secret, value, &JsonMember::value) != section.second.secret.end();
           });
  };
  for (qv_sdk::SettingSection& section : plugin_form.sections) {
    for (qv_sdk::SettingField& field : section.fields) {
      if (is_secret(field.default_value)) {
        field.default_value = nullptr;
      }
    }
  }
}

/// `stored` are the answers whose secrets are marked as filled, and `last` those with which a new project begins.
JsonObject form_dict(const qv_sdk::AskAbout& plugin_form, const std::map<std::string, settings::Values>& stored,
                     const std::map<std::string, settings::Values>& last, const JsonObject& remembered_settings,
                     std::string_view locale) {
  const Translations words{&plugin_form.i18n, locale};
  const auto filled = [&](const qv_sdk::SettingSection& section) {
    const auto answers = stored.find(section.id);
    return section_dict(section, words, answers == stored.end() ? JsonObject() : answers->second.combined());
  };
  JsonObject form{{"sections", array_of(plugin_form.sections, filled)}};
  if (plugin_form.menu) {
    form.set("menu", menu_dict(*plugin_form.menu, words));
  }
  form.set("remembered", remembered_answers(last, plugin_form));
  set_if_any(form, "remembered_settings", remembered_settings);
  return form;
}

}  // namespace

// What the plug-ins have said may be long, so the JSON is made in the pool.

awaitable<JsonObject> list_searches(const Call& call, std::string locale) {
  CoreServices& core = call.services;
  std::vector<std::pair<InstalledPlugin, questions::SearchOffers>> found;
  for (const InstalledPlugin& plugin : core.plugins.installed()) {
    if (plugin.usable()) {
      found.emplace_back(plugin, co_await core.questions.searches(plugin));
    }
  }
  co_return co_await core.pool.run([found = std::move(found), locale = std::move(locale)] {
    JsonArray tiles;
    for (const auto& [plugin, offered] : found) {
      for (const JsonObject& offer : offered.offers) {
        tiles.push_back(tile_dict(plugin, offered.words, offer, locale));
      }
    }
    std::erase_if(tiles, std::mem_fn(&Json::is_null));
    return JsonObject{{"searches", std::move(tiles)}};
  });
}

awaitable<JsonObject> detect(const Call& call, JsonObject body, std::string locale) {
  CoreServices& core = call.services;
  const std::string source = with_scheme(text_member(body["source"]));
  if (source.empty()) {
    throw http::HttpError(400, "source is required");
  }
  auto candidates = co_await core.questions.ask_candidates(source);
  std::vector<JsonObject> remembered;
  std::ranges::transform(candidates, std::back_inserter(remembered),
                         [&](const questions::Candidate& each) { return offered_settings(core, each.plugin); });
  co_return co_await core.pool.run([=, candidates = std::move(candidates), remembered = std::move(remembered),
                                    form = ProjectForm(core, locale), existing = core.projects.with_source(source),
                                    memory = core.domain_memory.for_host(site_host(source))] {
    JsonArray candidate_list;
    std::ranges::transform(candidates, remembered, std::back_inserter(candidate_list),
                           [&](const auto& each, const auto& last) { return candidate_dict(each, last, locale); });
    JsonObject response{
        {"source", source},
        {"candidates", std::move(candidate_list)},
        {"existing_projects", array_of(existing, [&](const Project& each) { return form.brief(each); })},
    };
    response.set_present({{"domain_memory", memory}});
    return response;
  });
}

awaitable<JsonObject> ask_about(const Call& call, JsonObject body, std::string locale) {
  CoreServices& core = call.services;
  const std::string source = with_scheme(text_member(body["source"]));
  const std::string plugin_id(text::trim(text_member(body["plugin_id"])));
  if (source.empty() || plugin_id.empty()) {
    throw http::HttpError(400, "plugin_id and source are required");
  }
  const auto plugin = core.plugins.find(plugin_id);
  if (!plugin) {
    throw http::HttpError(404, "no plugin " + text::quote(plugin_id) + " is installed");
  }
  const auto project_id = optional_text(body["project_id"]);
  if (project_id) {
    core.projects.get(*project_id);  // throws UnknownProject
  }
  const auto answers = [&] {
    return project_id ? core.projects.answers_for(*project_id, plugin_id) : core.remembered_answers.all_for(plugin_id);
  };
  auto plugin_form = co_await core.questions.ask_about(
      *plugin, source, with_secrets(secrets_in(answers()), sections_in(body["answers"])), is_true(body["wizard"]));
  core.learn_form(plugin_id, plugin_form);
  auto stored = answers();
  hide_secrets(plugin_form, stored);
  co_return co_await core.pool.run(
      [plugin_form = std::move(plugin_form), stored = std::move(stored),
       last = core.remembered_answers.all_for(plugin_id), remembered = offered_settings(core, *plugin),
       locale = std::move(locale)] { return form_dict(plugin_form, stored, last, remembered, locale); });
}

}  // namespace qv_core::api
