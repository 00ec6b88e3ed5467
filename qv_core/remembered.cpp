/*
 * Keeps earlier choices in the database: answers by plug-in and section, settings by plug-in, and
 * the plug-in with its choices by host. `learn` collects from forms which answers are secret and
 * which are open, and the other methods use these lists to seal, open or leave out values. Answers
 * and lists share a row but are written by separate statements, so neither write overwrites the
 * other. The memory for hosts asks `answers_` for the same lists, and filters both when it writes
 * and when it reads.
 */
#include "qv_core/remembered.hpp"

#include <algorithm>

#include "qv_core/storage/stored_json.hpp"
#include "qv_sdk/domains.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core {
namespace {

namespace text = qv_sdk::text;
using qv_sdk::SettingField;
using settings::Secrecy;
using storage::read_stored_object;
using storage::Row;
using text::Json;
using text::JsonArray;
using text::JsonObject;

/// Reads what forms have said of a section's answers: the keys of the secret ones, and in an array those of the others.
Secrecy secrecy_in(const Row& row, std::string_view plugin_id) {
  Secrecy secrecy;
  // For example, `["token", ["user", "note"]]` makes `token` secret and `user` and `note` open. A
  // stored null gives two empty lists.
  for (const Json& element : text::or_empty<JsonArray>(storage::read_stored(row, "secrets", plugin_id))) {
    if (element.is<JsonArray>()) {
      std::ranges::copy(texts_in(element), std::inserter(secrecy.open, secrecy.open.end()));
    } else {
      secrecy.secret.insert(to_text(element));
    }
  }
  return secrecy;
}

std::string stored_secrecy(const Secrecy& secrecy) {
  JsonArray keys = text::array_of(secrecy.secret);
  // The open keys follow as one nested array, even if there are none, so that `secrecy_in` can
  // tell them from the secret ones.
  keys.emplace_back(text::array_of(secrecy.open));
  return storage::stored_text(keys);
}

/// Returns the values that anybody may see. `rule` is that for stored values or that for new ones.
JsonObject without_secrets(const JsonObject& values, const Secrecy& secrecy, Secrecy::Rule rule) {
  std::vector<text::JsonMember> visible;
  std::ranges::copy_if(values, std::back_inserter(visible), [&](const text::JsonMember& member) {
    // A sealed value is left out whatever the rule says of its key.
    return !std::invoke(rule, secrecy, member.name, member.value) && !qv_sdk::is_sealed(member.value);
  });
  return JsonObject(std::move(visible));
}

bool is_rememberable(const SettingField& field) { return field.remember && !field.is_secret(); }

}  // namespace

// Without a form, it isn't known which keys are secret. The lists are then empty but marked as
// incomplete, so that their silence about a key isn't taken for an answer.
Secrecy secrecy_of(const std::optional<std::vector<SettingField>>& form) {
  return form ? settings::secrecy_of(*form) : Secrecy{.is_complete = false};
}

std::map<std::string, settings::Values> RememberedAnswers::all_for(std::string_view plugin_id) const {
  std::map<std::string, settings::Values> answers;
  for (const Row& row : db_.query("SELECT section_id FROM remembered_answer WHERE plugin_id = ?", plugin_id)) {
    const auto id = row.get<std::string>("section_id");
    auto [stored, secrecy] = section_of(plugin_id, id);
    // `learn` may have made a row for a section that nobody has answered yet.
    if (stored.empty()) {
      continue;
    }
    std::vector<text::JsonMember> known = std::move(stored).release();
    // Drops a value that counts as secret although no form has listed its key as such. Secrets
    // with a listed key stay, and are unsealed below.
    std::erase_if(known, [&](const text::JsonMember& member) {
      return secrecy.is_secret(member.name, member.value) && !secrecy.secret.contains(member.name);
    });
    answers.emplace(id, settings::unsealed(JsonObject(std::move(known)), secrecy, sealer_));
  }
  return answers;
}

RememberedAnswers::Section RememberedAnswers::section_of(std::string_view plugin_id,
                                                         std::string_view section_id) const {
  Section section;
  auto& [stored, secrecy] = section;
  // Finds one row at most, since the two columns together are the key of the upserts below.
  // Without a row, both parts stay empty.
  for (const Row& row :
       db_.query("SELECT settings, secrets FROM remembered_answer WHERE plugin_id = ? AND section_id = ?", plugin_id,
                 section_id)) {
    stored = read_stored_object(row, "settings", plugin_id);
    secrecy = secrecy_in(row, plugin_id);
  }
  // A value that might be a secret but lies here unsealed marks its key as open, even if no form
  // has said so. The callers then judge it by the same lists as the others.
  for (const auto& [key, value] : stored) {
    if (settings::may_be_secret(value) && !qv_sdk::is_sealed(value)) {
      secrecy.open.insert(key);
    }
  }
  secrecy.is_complete = asks_nothing_(plugin_id);
  return section;
}

void RememberedAnswers::remember(std::string_view plugin_id, const JsonObject& sections) {
  for (const auto& [id, answers] : sections) {
    auto [stored, secrecy] = section_of(plugin_id, id);
    // New answers are laid over the stored ones, so `{a: 1}` and then `{b: 2}` give both. Below,
    // the merged whole is resealed, which brings older values in line with what is known of the
    // keys by now.
    stored.update(settings::sealed(text::or_empty<JsonObject>(answers), secrecy, sealer_));
    if (!stored.empty()) {
      // An earlier program takes all answers for secrets as long as the list of secrets is null.
      db_.execute(
          "INSERT INTO remembered_answer (plugin_id, section_id, settings, secrets) VALUES (?, ?, ?, 'null') "
          "ON CONFLICT (plugin_id, section_id) DO UPDATE SET settings = excluded.settings",
          plugin_id, id, storage::stored_text(settings::resealed(stored, secrecy, sealer_)));
    }
  }
}

// Writes only what has changed. Forms are asked for far more often than they change, and nobody should have to wait for
// the disk then.
void RememberedAnswers::learn(std::string_view plugin_id, const qv_sdk::AskAbout& form) {
  std::map<std::string, Secrecy> forms;
  for (const qv_sdk::SettingSection& section : form.sections) {
    forms[section.id] = settings::secrecy_of(section.fields);
  }
  if (form.menu) {
    // Must follow the loop, which assigns whole entries and would wipe this key out again. If the
    // form has no section of that id, this creates the entry.
    forms[form.menu->section].open.insert(form.menu->field);
  }
  for (const auto& [id, said] : forms) {
    Secrecy known = secrecy_of(plugin_id, id);
    const std::string before = stored_secrecy(known);
    // The lists only grow: if `a` is known as secret and the form names `b`, both are kept. The
    // same form then yields the same text the next time, and nothing is written.
    known.secret.insert(said.secret.begin(), said.secret.end());
    known.open.insert(said.open.begin(), said.open.end());
    if (const std::string now = stored_secrecy(known); now != before) {
      db_.execute(
          "INSERT INTO remembered_answer (plugin_id, section_id, secrets) VALUES (?, ?, ?) "
          "ON CONFLICT (plugin_id, section_id) DO UPDATE SET secrets = excluded.secrets",
          plugin_id, id, now);
    }
  }
}

JsonObject RememberedAnswers::fill_in(std::string_view plugin_id, const JsonObject& sections) const {
  std::vector<text::JsonMember> filled;
  for (const auto& [id, sent] : sections) {
    Section section = section_of(plugin_id, id);
    JsonObject answers;
    // Puts the stored secrets in first, so that an answer the person has sent replaces the stored
    // one below. With a stored `token` and a sent `name`, the result has both; a sent `token`
    // wins. Sections that weren't sent aren't added.
    for (const std::string& key : section.secrecy.secret) {  // a form leaves out only these
      answers.set_present({{key, sealer_.open(section.stored.move_out(key)).value_or(Json())}});
    }
    answers.update(text::or_empty<JsonObject>(sent));
    if (!answers.empty()) {
      filled.push_back({id, std::move(answers)});
    }
  }
  return JsonObject(std::move(filled));
}

void RememberedSettings::remember(std::string_view plugin_id, const std::vector<SettingField>& fields,
                                  const JsonObject& values) {
  // Starts from the earlier choices, so that fields without a new value keep theirs.
  JsonObject choices = stored(plugin_id);
  bool is_any_chosen = false;
  for (const SettingField& field : fields) {
    const Json* const chosen = is_rememberable(field) ? values.find(field.id) : nullptr;
    if (chosen == nullptr) {
      continue;
    }
    is_any_chosen = true;
    // A choice equal to the default is removed instead of stored, so the person follows the
    // default if it changes later. With a default of 5, choosing 7 stores 7, and choosing 5 again
    // erases it.
    equal_by_value(*chosen, field.default_value) ? choices.erase(field.id) : choices.set(field.id, *chosen);
  }
  // Writes even if `choices` has become empty, since otherwise an erased choice would come back
  // from the old row.
  if (is_any_chosen) {
    db_.execute(
        "INSERT INTO remembered_setting (plugin_id, settings) VALUES (?, ?) "
        "ON CONFLICT (plugin_id) DO UPDATE SET settings = excluded.settings",
        plugin_id, storage::stored_text(choices));
  }
}

JsonObject RememberedSettings::offered(std::string_view plugin_id, const std::vector<SettingField>& fields) const {
  JsonObject offered;
  for (const auto& [key, value] : stored(plugin_id)) {
    // The fields may have changed since the choice was stored. One that is gone, or is now secret
    // or no longer to be remembered, isn't offered, but its value stays in the database.
    const auto field = std::ranges::find(fields, key, &SettingField::id);
    if (field != fields.end() && is_rememberable(*field)) {
      offered.set(key, value);
    }
  }
  return offered;
}

JsonObject RememberedSettings::stored(std::string_view plugin_id) const {
  for (const Row& row : db_.query("SELECT settings FROM remembered_setting WHERE plugin_id = ?", plugin_id)) {
    return read_stored_object(row, "settings", plugin_id);
  }
  return {};
}

std::optional<std::string> site_host(std::string_view source) {
  const std::string host = qv_sdk::host_as_written(text::trim(source));
  std::string_view name = host;
  text::consume_prefix(name, "www.");
  return name.empty() ? std::nullopt : std::optional<std::string>(name);
}

std::optional<JsonObject> DomainMemory::for_host(const std::optional<std::string>& host) const {
  if (!host) {
    return std::nullopt;
  }
  for (const Row& row :
       db_.query("SELECT plugin_id, settings, section_settings FROM domain_choice WHERE host = ?", *host)) {
    // Filters once more on reading, because a form may have named a key as secret after the choice
    // was stored.
    return open_choices(row.get<std::string>("plugin_id"), read_stored_object(row, "settings", *host),
                        read_stored_object(row, "section_settings", *host), &Secrecy::is_secret);
  }
  return std::nullopt;
}

void DomainMemory::remember(const std::optional<std::string>& host, std::string_view plugin_id,
                            const JsonObject& settings, const JsonObject& sections) {
  if (host) {
    // Replaces the host's former choice as a whole, plug-in included; nothing is merged. Secrets
    // are taken out before the write, so they don't reach this table.
    const JsonObject choices = open_choices(plugin_id, settings, sections, &Secrecy::must_be_sealed);
    db_.execute(
        "INSERT INTO domain_choice (host, plugin_id, settings, section_settings) VALUES (?, ?, ?, ?) "
        "ON CONFLICT (host) DO UPDATE SET plugin_id = excluded.plugin_id, settings = excluded.settings, "
        "section_settings = excluded.section_settings",
        *host, plugin_id, storage::stored_text(choices["settings"]), storage::stored_text(choices["section_settings"]));
  }
}

JsonObject DomainMemory::open_choices(std::string_view plugin_id, const JsonObject& settings,
                                      const JsonObject& sections, Secrecy::Rule rule) const {
  // Answers in a section are judged by what forms have said of that section, and the plug-in's own
  // settings by its schema. If there is no schema, `secrecy_of` gives the incomplete lists.
  const auto section = [&](const std::string& id, const Json& answers) {
    return without_secrets(text::or_empty<JsonObject>(answers), answers_.secrecy_of(plugin_id, id), rule);
  };
  return {{"plugin_id", plugin_id},
          {"settings", without_secrets(settings, qv_core::secrecy_of(schemas_(plugin_id)), rule)},
          {"section_settings", object_of(sections, section)}};
}

}  // namespace qv_core
