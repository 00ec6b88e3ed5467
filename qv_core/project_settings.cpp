/*
 * Translates a plug-in's settings in a project between the stored, sealed JSON and the `Values`
 * that are shown. For reading, `Reader` unseals an object by what the plug-in declares, and lays
 * the settings over the defaults. For a change, `replace` loads what is stored, works out what
 * differs from what `Reader` would show, and passes the merged result to `write`. `write` does no
 * sealing, so its input must be sealed already, as `sealed`, `stored` and `resealed` return it.
 */
#include "qv_core/project_settings.hpp"

#include <algorithm>
#include <iterator>
#include <set>

#include "qv_core/settings/checks.hpp"
#include "qv_core/storage/stored_json.hpp"

namespace qv_core {
namespace {

using qv_sdk::SettingField;
using qv_sdk::text::Json;
using qv_sdk::text::JsonMember;
using qv_sdk::text::JsonObject;
using qv_sdk::text::or_empty;
using settings::changed_values;
using settings::names_in;
using settings::replace_values;
using settings::unsealed;
using settings::Values;
using storage::read_stored_object;
using storage::Row;

/// Returns the values that today's fields can hold. Keeps those that no field declares, since their fields may come
/// back.
JsonObject representable(JsonObject values, const std::unordered_map<std::string, SettingField>& fields) {
  std::vector<JsonMember> members = std::move(values).release();
  std::erase_if(members, [&](const JsonMember& member) {
    const auto field = fields.find(member.name);
    return field != fields.end() && !settings::representable(field->second, member.value);
  });
  return JsonObject(std::move(members));
}

}  // namespace

Values ProjectSettings::Reader::settings(const std::string& plugin_id, JsonObject stored) {
  const Form& form = form_of(plugin_id);
  // Unsealed before the fields are consulted, since they have to judge the plain value and not its
  // sealed form.
  Values set = unsealed(std::move(stored), form.secrecy, project_settings_.sealer_);
  // A copy, because the form is kept for the next project that uses the same plug-in.
  Values values = form.defaults;
  // Stored values go over the defaults, after those that don't fit are dropped. If a field has the
  // default 3 and can't hold the stored "deep", the reader gets 3.
  values.update({representable(std::move(set.open), form.fields), representable(std::move(set.secret), form.fields)});
  return values;
}

Values ProjectSettings::Reader::section(const std::string& plugin_id, const std::string& section_id,
                                        JsonObject stored) {
  const std::pair section(plugin_id, section_id);
  // Looked up once for each pair of plug-in and section. Unlike `settings`, this adds no defaults
  // and checks no fields.
  auto secrecy = sections_.find(section);
  if (secrecy == sections_.end()) {
    secrecy = sections_.emplace(section, project_settings_.answers_.secrecy_of(plugin_id, section_id)).first;
  }
  return unsealed(std::move(stored), secrecy->second, project_settings_.sealer_);
}

const ProjectSettings::Reader::Form& ProjectSettings::Reader::form_of(const std::string& plugin_id) {
  // The returned reference stays valid when more forms are added, since an unordered_map doesn't
  // move its elements.
  if (const auto known = forms_.find(plugin_id); known != forms_.end()) {
    return known->second;
  }
  // May be empty, which isn't the same as an empty list: `secrecy_of` gets the optional itself,
  // while the fields and defaults treat both alike.
  const auto declared = project_settings_.schemas_(plugin_id);
  const std::vector<SettingField> fields = declared.value_or(std::vector<SettingField>());
  Form form;
  form.secrecy = secrecy_of(declared);
  // Defaults are split into open and secret by the same rules as stored values, so that the two
  // can be merged part by part.
  form.defaults = unsealed(settings::defaults_of(fields), form.secrecy, project_settings_.sealer_);
  for (const SettingField& field : fields) {
    // If two fields share an id, the first one stays.
    form.fields.emplace(field.id, field);
  }
  return forms_.emplace(plugin_id, std::move(form)).first->second;
}

StoredSettings ProjectSettings::sealed(std::string_view plugin_id, const JsonObject& settings,
                                       const JsonObject& sections) const {
  return {settings::sealed(settings, secrecy_of(schemas_(plugin_id)), sealer_),
          object_of(sections, [&](const std::string& id, const Json& answers) {
            return settings::sealed(or_empty<JsonObject>(answers), answers_.secrecy_of(plugin_id, id), sealer_);
          })};
}

StoredSettings ProjectSettings::stored(std::string_view project_id, std::string_view plugin_id) const {
  StoredSettings stored;
  // Yields one row at most, as the pair is the conflict key in `write`. Without a row the settings
  // stay an empty object.
  for (const Row& row : db_.query("SELECT settings FROM project_settings WHERE project_id = ? AND plugin_id = ?",
                                  project_id, plugin_id)) {
    stored.settings = read_stored_object(row, "settings", project_id);
  }
  std::vector<JsonMember> sections;
  for (const Row& row :
       db_.query("SELECT section_id, settings FROM project_section_settings WHERE project_id = ? AND plugin_id = ?",
                 project_id, plugin_id)) {
    sections.push_back({row.get<std::string>("section_id"), read_stored_object(row, "settings", project_id)});
  }
  stored.sections = JsonObject(std::move(sections));
  // Changes only what is returned. The rows keep their old form until somebody calls `write`.
  return resealed(plugin_id, stored);
}

std::map<std::string, Values> ProjectSettings::answers(std::string_view project_id,
                                                       const std::string& plugin_id) const {
  Reader reader(*this);
  std::map<std::string, Values> answers;
  for (const auto& [id, section] : stored(project_id, plugin_id).sections) {
    answers.emplace(id, reader.section(plugin_id, id, section.as<JsonObject>()));
  }
  return answers;
}

StoredSettings ProjectSettings::resealed(std::string_view plugin_id, const StoredSettings& stored) const {
  return {settings::resealed(stored.settings, secrecy_of(schemas_(plugin_id)), sealer_),
          object_of(stored.sections, [&](const std::string& id, const Json& answers) {
            return settings::resealed(or_empty<JsonObject>(answers), answers_.secrecy_of(plugin_id, id), sealer_);
          })};
}

void ProjectSettings::write(std::string_view project_id, std::string_view plugin_id, const StoredSettings& settings) {
  // `excluded` is the row that couldn't be inserted, so the new object takes the place of the old
  // one whole. Whatever should survive must be merged in beforehand, as `replace` does.
  db_.execute(
      "INSERT INTO project_settings (project_id, plugin_id, settings) VALUES (?, ?, ?) "
      "ON CONFLICT (project_id, plugin_id) DO UPDATE SET settings = excluded.settings",
      project_id, plugin_id, storage::stored_text(settings.settings));
  for (const auto& [id, answers] : settings.sections) {
    db_.execute(
        "INSERT INTO project_section_settings (project_id, plugin_id, section_id, settings) VALUES (?, ?, ?, ?) "
        "ON CONFLICT (project_id, plugin_id, section_id) DO UPDATE SET settings = excluded.settings",
        project_id, plugin_id, id, storage::stored_text(answers));
  }
}

void ProjectSettings::replace(std::string_view project_id, std::string_view plugin_id,
                              const std::optional<JsonObject>& settings, const std::optional<JsonObject>& sections) {
  // Starts from all that is stored. If no `settings` are given, the old ones are written back,
  // with their secrets sealed.
  StoredSettings next = stored(project_id, plugin_id);
  if (settings) {
    next.settings = replaced_settings(plugin_id, next.settings, *settings);
  }
  // The new sections are all built before `update` runs, so each is merged with its old state.
  // They aren't compared with what was shown, since sections have no defaults that could slip in.
  next.sections.update(object_of(sections.value_or(JsonObject()), [&](const std::string& id, const Json& answers) {
    return replace_values(or_empty<JsonObject>(next.sections[id]), or_empty<JsonObject>(answers),
                          answers_.secrecy_of(plugin_id, id), sealer_);
  }));
  write(project_id, plugin_id, next);
}

JsonObject ProjectSettings::replaced_settings(std::string_view plugin_id, const JsonObject& stored,
                                              const JsonObject& sent) const {
  // What a form would have been given for these settings, defaults included. It is the yardstick
  // for telling a person's change from a value merely sent back.
  const JsonObject shown = Reader(*this).settings(std::string(plugin_id), stored).combined();
  const JsonObject changes = changed_values(sent, shown);
  // Also keeps what was sent back as it was shown, and what no field could show.
  std::vector<JsonMember> unchanged;
  // Say a=1, b=2 and c=3 are stored, no field can hold c, and d=4 is a default. The form shows a,
  // b and d, and sends a=5 and d=4. Then a has changed and isn't copied, b was shown but not sent
  // back and isn't copied either, and c is copied because it was never shown. The default d isn't
  // stored, so it can't get in here.
  std::ranges::copy_if(
      stored, std::back_inserter(unchanged),
      [changes = names_in(changes), sent = names_in(sent), shown = names_in(shown)](const auto& member) {
        return !changes.contains(member.name) && (sent.contains(member.name) || !shown.contains(member.name));
      });
  JsonObject next = replace_values(stored, changes, secrecy_of(schemas_(plugin_id)), sealer_);
  // Can't undo a change, since no name in `unchanged` is also in `changes`. The values are copied
  // in their stored form, so secrets among them stay sealed as they were.
  next.update(JsonObject(std::move(unchanged)));
  return next;
}

}  // namespace qv_core
