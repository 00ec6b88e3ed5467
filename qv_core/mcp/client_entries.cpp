#include "qv_core/mcp/client_entries.hpp"

#include <fmt/core.h>

// The library copies, compares and frees a document by recursion. It limits how deep values nest, but not how many
// parts a key has: `MOST_DOTS` does that, since a key never goes beyond its line.
#define TOML_MAX_NESTED_VALUES 32
#include <toml++/toml.h>

#include <algorithm>

#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::mcp {
namespace {

namespace text = qv_sdk::text;
using text::Json;
using text::JsonObject;

constexpr std::ptrdiff_t MOST_DOTS = 500;  ///< in a line

Json parsed_json(std::string_view source) {
  constexpr text::JsonRules KEEP_ALL{.unique_names = true, .finite_numbers = true, .reals_as_written = true};
  try {
    return text::is_blank(source) ? JsonObject() : text::read_json(source, KEEP_ALL);
  } catch (const text::JsonError& error) {
    throw NotEditable(fmt::format("not JSON: {}", error.what()));
  }
}

std::string written(const Json& value, text::JsonForm form) {
  try {
    return write_json(value, form);
  } catch (const text::JsonError& error) {
    throw NotEditable(error.what());
  }
}

toml::table parsed_toml(std::string_view source) {
  for (const std::string_view line : text::split(source, "\n")) {
    if (std::ranges::count(line, '.') > MOST_DOTS) {
      throw NotEditable(fmt::format("not TOML: more than {} dots in a line", MOST_DOTS));
    }
  }
  try {
    return toml::parse(source);
  } catch (const toml::parse_error& error) {
    const toml::source_position& place = error.source().begin;
    throw NotEditable(fmt::format("not TOML: {} (line {}, column {})", error.description(), place.line, place.column));
  }
}

/// What the document says once the command is in the core's table.
toml::table with_command(toml::table document, const Command& command) {
  const auto table_in = [](toml::table& parent, std::string_view name, const char* otherwise) {
    toml::table* const table = parent.insert(name, toml::table()).first->second.as_table();
    return table != nullptr ? table : throw NotEditable(otherwise);
  };
  toml::table* const servers = table_in(document, "mcp_servers", "mcp_servers is not a list of servers");
  toml::table* const entry = table_in(*servers, SERVER, "the entry is not a table of its own");
  toml::array args;
  for (const std::string& arg : command.args) {
    args.push_back(arg);
  }
  entry->insert_or_assign("command", command.command);
  entry->insert_or_assign("args", std::move(args));
  return document;
}

/// Swaps the lines from the table's header to the next one. Tables below it, such as the entry's environment, stay.
std::string with_table_swapped(std::string_view source, std::string_view header, std::string_view table) {
  std::string result;
  int headers = 0;
  bool is_inside = false;
  while (!source.empty()) {
    const std::string_view line = source.substr(0, text::before_first(source, "\n").size() + 1);
    source.remove_prefix(line.size());
    const std::string_view said = text::trim(line);
    if (said == header) {
      ++headers;
      is_inside = true;
      result += table;
    } else if (!is_inside || said.starts_with('[')) {
      is_inside = false;
      result += line;
    }
  }
  return headers == 1 ? result : throw NotEditable("the entry is not a table of its own");
}

std::string with_table_added(std::string_view source, std::string_view table) {
  const std::string_view before = text::trim_end(source, " \t\r\n");
  return fmt::format("{}{}{}", before, before.empty() ? "" : "\n\n", table);
}

}  // namespace

std::string with_json_entry(std::string_view source, std::string_view section, const JsonObject& entry) {
  Json document = parsed_json(source);
  auto* const members = document.get_if<JsonObject>();
  if (members != nullptr && !members->contains(section)) {
    members->set(section, JsonObject());
  }
  auto* const servers = members != nullptr ? members->find(section)->get_if<JsonObject>() : nullptr;
  if (servers == nullptr) {
    throw NotEditable(fmt::format("{} is not a list of servers", section));
  }
  auto merged = text::or_empty<JsonObject>((*servers)[SERVER]);
  merged.update(entry);
  if ((*servers)[SERVER] == Json(merged)) {
    return std::string(source);
  }
  servers->set(SERVER, std::move(merged));
  return written(document, text::INDENTED) + "\n";
}

// The text is changed as such, since no writer of TOML keeps comments. What comes of it is read again, which refuses
// all forms of an entry that this doesn't master.
std::string with_toml_entry(std::string_view source, const Command& command) {
  const toml::table before = parsed_toml(source);
  const toml::table after = with_command(before, command);
  if (after == before) {
    return std::string(source);
  }
  const std::string header = fmt::format("[mcp_servers.{}]", SERVER);
  const std::string table = fmt::format("{}\ncommand = {}\nargs = {}\n", header, written(command.command, text::SPACED),
                                        written(text::array_of(command.args), text::SPACED));
  std::string changed =
      before["mcp_servers"][SERVER] ? with_table_swapped(source, header, table) : with_table_added(source, table);
  return parsed_toml(changed) == after ? changed : throw NotEditable("the entry is not one this can edit");
}

}  // namespace qv_core::mcp
