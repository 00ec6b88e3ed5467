/*
 * Builds the settings sections as JSON and puts a copy of one in the place of each list entry that
 * asks for it by name. Lookups go through one shared table, so a section added there can be asked
 * for at once.
 */
#include "qv_sdk/sections.hpp"

#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_sdk::sections {
namespace {

using text::Json;
using text::JsonArray;
using text::JsonObject;

JsonObject transfer_section() {
  const JsonObject on_existing{
      {"id", "on_existing"},
      {"type", "choice"},
      {"default", RECOGNISE},
      {"label", "settings.on_existing.label"},
      {"help", "settings.on_existing.help"},
      {"options", JsonArray{JsonObject{{"value", RECOGNISE}, {"label", "on_existing.recognise"}},
                            JsonObject{{"value", REFRESH}, {"label", "on_existing.refresh"}},
                            JsonObject{{"value", KEEP_BOTH}, {"label", "on_existing.both"}}}},
  };
  return {
      {"id", "transfer"},
      {"label", "section.transfer.label"},
      {"help", "section.transfer.help"},
      {"fields", JsonArray{on_existing}},
  };
}

// "sdk:transfer" finds "transfer", but a bare "transfer" throws just like an unknown name. The
// reference stays valid, since the table is static.
const Json& section_named(std::string_view wanted) {
  std::string_view name = wanted;
  if (!text::consume_prefix(name, PREFIX) || !shipped().contains(name)) {
    throw UnknownSection("no section " + text::quote(wanted) + " is shipped with this SDK");
  }
  return shipped()[name];
}

}  // namespace

const JsonObject& shipped() {
  static const JsonObject sections{{"transfer", transfer_section()}};
  return sections;
}

Json expanded(Json entries) {
  if (auto* const list = entries.get_if<JsonArray>()) {
    for (Json& entry : *list) {
      if (const auto* const wanted = entry[USE].get_if<std::string>()) {
        // The whole entry is replaced, so members beside "use" are lost. `wanted` points into the
        // entry and mustn't be read after this.
        entry = section_named(*wanted);
      }
    }
  }
  return entries;
}

}  // namespace qv_sdk::sections
