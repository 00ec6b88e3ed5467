#include "qv_core/questions/readable.hpp"

#include <algorithm>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>

#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::questions {
namespace {

namespace text = qv_sdk::text;
using qv_sdk::SettingSection;
using text::Json;
using text::JsonArray;
using text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.api.services");

/// A section as it came, with its fields apart.
struct Entry {
  JsonObject header;
  JsonArray fields;
};

std::optional<std::vector<SettingSection>> parsed(Json schema) {
  try {
    return qv_sdk::parse_sections(std::move(schema), "ask_about");
  } catch (const qv_sdk::ManifestError&) {
    return std::nullopt;
  }
}

JsonObject section_of(JsonObject header, JsonArray fields) {
  header.set("fields", std::move(fields));
  return header;
}

std::string id_in(const Json& value) { return std::string(text::trim(text_or_empty(value))); }

/// Returns the id of the field that decides whether this one is shown, or an empty text.
std::string condition_of(const Json& field) { return id_in(field["visible_when"]["field"]); }

/// Returns whether a field can be read alone in its section. The field that its condition names may be in any section,
/// so a stand-in takes its place.
bool reads(const Entry& entry, const Json& field) {
  JsonArray fields{field};
  if (const std::string named = condition_of(field); !named.empty()) {
    fields.emplace_back(JsonObject{{"id", named}, {"type", qv_sdk::SettingType::BOOLEAN}, {"label", named}});
  }
  return parsed(JsonArray{section_of(entry.header, std::move(fields))}).has_value();
}

/// Removes the fields whose conditions name a missing field. Repeats that until none is left, since a condition may
/// name a field that was removed.
void drop_stranded(std::vector<Entry>& entries) {
  std::set<std::string> ids;
  for (const Entry& entry : entries) {
    std::ranges::transform(entry.fields, std::inserter(ids, ids.end()),
                           [](const Json& field) { return id_in(field["id"]); });
  }
  const auto is_stranded = [&](const Json& field) {
    const std::string named = condition_of(field);
    if (named.empty() || ids.contains(named)) {
      return false;
    }
    ids.erase(id_in(field["id"]));
    return true;
  };
  for (std::size_t dropped = 1; dropped > 0;) {
    dropped = 0;
    for (Entry& entry : entries) {
      dropped += std::erase_if(entry.fields, is_stranded);
    }
  }
}

JsonArray readable_part(const Json& schema) {
  std::vector<Entry> entries;
  for (JsonObject& section : objects_in(schema)) {
    auto fields = text::or_empty<JsonArray>(section.move_out("fields"));
    Entry& entry = entries.emplace_back(Entry{std::move(section), std::move(fields)});
    std::erase_if(entry.fields, [&](const Json& field) { return !reads(entry, field); });
  }
  drop_stranded(entries);
  std::erase_if(entries, [](const Entry& entry) { return entry.fields.empty(); });
  return text::array_of(entries, [](const Entry& entry) { return section_of(entry.header, entry.fields); });
}

}  // namespace

std::vector<SettingSection> readable_sections(const Json& schema, std::string_view plugin_id) {
  const auto* const entries = schema.get_if<JsonArray>();
  if (entries == nullptr) {
    return {};
  }
  if (auto whole = parsed(schema)) {
    return *std::move(whole);
  }
  // What is left is read once more as a whole, since no id may stand twice in it.
  auto sections = parsed(readable_part(schema)).value_or(std::vector<SettingSection>());
  LOG.warning("plugin {} answered ask_about with a schema this core could not read whole: kept {} of {} sections",
              plugin_id, sections.size(), entries->size());
  return sections;
}

qv_sdk::i18n::Tables readable_words(Json dictionary, std::string_view plugin_id) {
  try {
    if (dictionary.is_null()) {  // a manifest may have no dictionary, but an answer always has one
      throw std::invalid_argument("there is none");
    }
    return qv_sdk::i18n::read_tables(std::move(dictionary));
  } catch (const std::invalid_argument&) {
    LOG.because(std::current_exception())
        .warning("plugin {} answered ask_about with an unreadable dictionary", plugin_id);
    return {};
  }
}

}  // namespace qv_core::questions
