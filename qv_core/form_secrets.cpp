/*
 * Goes through the tables that hold a plug-in's settings and answers, and rewrites the values
 * whose secrecy no longer fits its forms. `learn` does this for one plug-in and `apply_all` for
 * each that has stored rows; both call `apply` inside a transaction. `apply` picks a conversion
 * for each column, and `rewrite` runs it over the rows.
 */
#include "qv_core/form_secrets.hpp"

#include <fmt/core.h>

#include <cstdint>
#include <map>
#include <set>
#include <utility>

#include "qv_core/storage/stored_json.hpp"

namespace qv_core {

using qv_sdk::text::Json;
using qv_sdk::text::JsonObject;
using qv_sdk::text::or_empty;
using settings::resealed;
using settings::Secrecy;
using storage::Row;
using storage::stored_text;

void FormSecrets::learn(const std::string& plugin_id, const qv_sdk::AskAbout& form) {
  // One transaction for both, so that a form isn't kept as learnt while the stored answers still
  // follow the old one.
  projects_.transaction([&] {
    answers_.learn(plugin_id, form);
    apply(plugin_id);
  });
}

awaitable<void> FormSecrets::apply_all() {
  settings_.reseal();
  std::set<std::string> plugin_ids;
  for (const char* table : {"project_settings", "project_section_settings", "deleted_project", "remembered_answer",
                            "remembered_setting", "domain_choice"}) {
    for (const Row& row :
         db_.query(fmt::format("SELECT DISTINCT plugin_id FROM {} WHERE plugin_id IS NOT NULL", table))) {
      plugin_ids.insert(row.get<std::string>(0));
    }
  }
  // Each plug-in gets its own transaction, begun after the yield, so that none stays open while
  // other tasks run.
  for (const std::string& id : plugin_ids) {
    co_await loop::yield();
    projects_.transaction([&] { apply(id); });
  }
}

void FormSecrets::apply(const std::string& plugin_id) {
  const Secrecy form = secrecy_of(schemas_(plugin_id));
  const auto settings = [&](const Row& /*row*/, const JsonObject& values) { return resealed(values, form, sealer_); };
  // Secrets are removed here instead of sealed, so a remembered setting never holds one.
  const auto open_settings = [&](const Row& /*row*/, JsonObject values) {
    for (const std::string& key : form.secret) {
      values.erase(key);
    }
    return values;
  };
  // Many rows may share a section, so its secrecy is looked up once per call.
  std::map<std::string, Secrecy> secrecies;
  const auto answers = [&](const std::string& section_id, const Json& values) {
    auto secrecy = secrecies.find(section_id);
    if (secrecy == secrecies.end()) {
      secrecy = secrecies.emplace(section_id, answers_.secrecy_of(plugin_id, section_id)).first;
    }
    return resealed(or_empty<JsonObject>(values), secrecy->second, sealer_);
  };
  const auto section = [&](const Row& row, const JsonObject& values) {
    return answers(row.get<std::string>("section_id"), values);
  };
  // This column holds the answers of several sections in one object, with the section's id as the
  // key.
  const auto sections = [&](const Row& /*row*/, const JsonObject& values) { return object_of(values, answers); };

  // A set, because a project can have changed rows in both tables and for several sections, but is
  // to be announced once.
  std::set<std::string> changed;
  for (auto&& ids : {rewrite("project_settings", "project_id", "settings", plugin_id, settings),
                     rewrite("project_section_settings", "project_id", "settings", plugin_id, section)}) {
    changed.insert(ids.begin(), ids.end());
  }
  // The results from here on are dropped: only the projects in `changed` are announced.
  rewrite("deleted_project", "id", "settings", plugin_id, settings);
  rewrite("deleted_project", "id", "section_settings", plugin_id, sections);
  rewrite("remembered_answer", "section_id", "settings", plugin_id, section);
  rewrite("remembered_setting", "plugin_id", "settings", plugin_id, open_settings);
  rewrite("domain_choice", "host", "settings", plugin_id, settings);
  rewrite("domain_choice", "host", "section_settings", plugin_id, sections);
  for (const std::string& id : changed) {
    projects_.publish_change(id, "updated");
  }
}

template <class Convert>
std::vector<std::string> FormSecrets::rewrite(std::string_view table, std::string_view key, std::string_view column,
                                              const std::string& plugin_id, const Convert& convert) {
  std::vector<std::string> changed;
  // The new texts are collected first and written after the loop, so that the table doesn't change
  // under the query that is reading it.
  std::vector<std::pair<std::int64_t, std::string>> texts;
  for (const Row& row :
       db_.query(fmt::format("SELECT rowid AS row_id, * FROM {} WHERE plugin_id = ?", table), plugin_id)) {
    const auto owner = row.get<std::string>(key);
    const JsonObject values = read_stored_object(row, column, owner);
    // Rows that already fit are neither written nor reported, so applying the same form again
    // announces nothing.
    if (const JsonObject next = convert(row, values); next != values) {
      changed.push_back(owner);
      texts.emplace_back(row.get<std::int64_t>("row_id"), stored_text(next));
    }
  }
  for (const auto& [row_id, text] : texts) {
    // Addressed by rowid, since several rows may share the same `key`, such as the sections of one
    // project. Table and column can't be bound as parameters; they are literals from `apply`.
    db_.execute(fmt::format("UPDATE {} SET {} = ? WHERE rowid = ?", table, column), text, row_id);
  }
  return changed;
}

}  // namespace qv_core
