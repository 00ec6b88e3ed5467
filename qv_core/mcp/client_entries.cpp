#include "qv_core/mcp/client_entries.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_core/mcp/toml.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::mcp {
namespace {

namespace text = qv_sdk::text;
using text::Json;
using text::JsonObject;

/// In a line, which no key goes beyond. This limits how many parts a key has, since the library doesn't.
constexpr std::ptrdiff_t MOST_DOTS = 500;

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

/// Swaps the lines with keys of the table that has this header. Comments on lines of their own stay, since those below
/// the last key may belong to what follows. So do the tables below it, such as the entry's environment.
std::string with_keys_swapped(std::string_view source, std::string_view header, std::string_view keys) {
  std::string result;
  std::size_t place = 0;  // where the last key was, or else below the header
  int headers = 0;
  bool is_inside = false;
  for (const std::string_view line : text::split(source, "\n")) {
    const std::string_view said = text::trim(line);
    const bool is_header = said == header;
    is_inside = is_header || (is_inside && !said.starts_with('['));
    const bool is_key = is_inside && !is_header && !said.empty() && !said.starts_with('#');
    if (!is_key) {
      (result += line) += '\n';
    }
    if (is_header || is_key) {
      place = result.size();
    }
    headers += is_header ? 1 : 0;
  }
  result.insert(place, keys);
  result.pop_back();  // nothing stood after the last line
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
  const std::string keys = fmt::format("command = {}\nargs = {}\n", written(command.command, text::SPACED),
                                       written(text::array_of(command.args), text::SPACED));
  std::string changed = before["mcp_servers"][SERVER] ? with_keys_swapped(source, header, keys)
                                                      : with_table_added(source, header + "\n" + keys);
  return parsed_toml(changed) == after ? changed : throw NotEditable("the entry is not one this can edit");
}

}  // namespace qv_core::mcp
