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
struct RawSection {
  JsonObject header;
  JsonArray fields;
};

std::optional<std::vector<SettingSection>> parse(Json schema) {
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
std::string condition_field(const Json& field) { return id_in(field["visible_when"]["field"]); }

/// Returns whether a field can be read alone in its section. The field that its condition names may be in any section,
/// so a stand-in takes its place.
bool is_readable(const RawSection& section, const Json& field) {
  JsonArray fields{field};
  if (const std::string condition = condition_field(field); !condition.empty()) {
    fields.emplace_back(JsonObject{{"id", condition}, {"type", qv_sdk::SettingType::BOOLEAN}, {"label", condition}});
  }
  return parse(JsonArray{section_of(section.header, std::move(fields))}).has_value();
}

/// Removes the fields whose conditions name a missing field. Repeats that until none is left, since a condition may
/// name a field that was removed.
void drop_orphaned_fields(std::vector<RawSection>& sections) {
  std::set<std::string> ids;
  for (const RawSection& section : sections) {
    std::ranges::transform(section.fields, std::inserter(ids, ids.end()),
                           [](const Json& field) { return id_in(field["id"]); });
  }
  const auto is_orphaned = [&](const Json& field) {
    const std::string condition = condition_field(field);
    if (condition.empty() || ids.contains(condition)) {
      return false;
    }
    ids.erase(id_in(field["id"]));
    return true;
  };
  for (std::size_t dropped = 1; dropped > 0;) {
    dropped = 0;
    for (RawSection& section : sections) {
      dropped += std::erase_if(section.fields, is_orphaned);
    }
  }
}

JsonArray readable_part(const Json& schema) {
  std::vector<RawSection> sections;
  for (JsonObject& header : objects_in(schema)) {
    auto fields = text::or_empty<JsonArray>(header.move_out("fields"));
    RawSection& section = sections.emplace_back(RawSection{std::move(header), std::move(fields)});
    std::erase_if(section.fields, [&](const Json& field) { return !is_readable(section, field); });
  }
  drop_orphaned_fields(sections);
  std::erase_if(sections, [](const RawSection& section) { return section.fields.empty(); });
  return text::array_of(sections, [](const RawSection& section) { return section_of(section.header, section.fields); });
}

}  // namespace

std::vector<SettingSection> readable_sections(const Json& schema, std::string_view plugin_id) {
  const auto* const all = schema.get_if<JsonArray>();
  if (all == nullptr) {
    return {};
  }
  if (auto sections = parse(schema)) {
    return *std::move(sections);
  }
  // What is left is read once more as a whole, since no id may stand twice in it.
  auto sections = parse(readable_part(schema)).value_or(std::vector<SettingSection>());
  LOG.warning("plugin {} answered ask_about with a schema this core could not read whole: kept {} of {} sections",
              plugin_id, sections.size(), all->size());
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
