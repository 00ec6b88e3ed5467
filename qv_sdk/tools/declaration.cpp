/*
 * Turns raw JSON into checked tool declarations, and these back into JSON. `parse_tools` hands the
 * entries of its list to `parse_tool`, which checks which fields are there and gathers them in an
 * UncheckedTool, whose defaults stand for the optional ones left out. The constructor of
 * ToolDeclaration then checks the values, so a tool that the core declares without JSON meets the
 * same rules. `require` ends the work at the first broken rule with a ToolDeclarationError.
 */
#include "qv_sdk/tools/declaration.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <set>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/tools/checks.hpp"

namespace qv_sdk::tools {
namespace {

using text::Json;
using text::JsonArray;
using text::JsonObject;
using text::repr;

constexpr auto DECLARATION_FIELDS = std::to_array<std::string_view>(
    {"name", "description", "input_schema", "hints", "audience", "timeout_s", "requires"});

// The message is formatted only on failure, but its arguments are evaluated before the call even
// when the condition holds. So they mustn't dereference a pointer that this same call tests for
// null.
template <class... Parts>
void require(bool holds, fmt::format_string<Parts...> message, Parts&&... parts) {
  if (!holds) {
    throw ToolDeclarationError(fmt::format(message, std::forward<Parts>(parts)...));
  }
}

// Tests by hand what NAME_PATTERN describes, so the two must change together. The first character
// must be a letter and the length 1 to 64: "a1_b" passes, "1a" and "_a" don't.
bool is_name(const Json& value) {
  const auto* const name = value.get_if<std::string>();
  const auto is_of_names = [](char c) { return text::is_digit(c) || (c >= 'a' && c <= 'z') || c == '_'; };
  return name != nullptr && !name->empty() && name->size() <= 64 && name->front() >= 'a' && name->front() <= 'z' &&
         std::ranges::all_of(*name, is_of_names);
}

// Takes one type or a non-empty list of them: "string" and ["string", "null"] pass, [] and
// ["string", 1] don't. Whether a text names a real type isn't looked at.
bool is_type(const Json& value) {
  const auto is_text = [](const Json& each) { return each.is<std::string>(); };
  const auto* const several = value.get_if<JsonArray>();
  return is_text(value) || (several != nullptr && !several->empty() && std::ranges::all_of(*several, is_text));
}

/// Checks only the outline. The core checks whether it is valid JSON Schema.
void check_schema(const Json& schema, const std::string& where) {
  require(schema["type"] == Json("object"), "{}: input_schema must be an object schema", where);
  require(schema["additionalProperties"] == Json(false), "{}: input_schema must say additionalProperties: false",
          where);
  const auto* const properties = schema["properties"].get_if<JsonObject>();
  require(properties != nullptr, "{}: input_schema needs properties, empty if there are none", where);
  for (const auto& [name, property] : *properties) {
    require(property.is<JsonObject>(), "{}: property {} must be a schema", where, repr(name));
    require(is_type(property["type"]), "{}: property {} needs a type", where, repr(name));
    require(has_text(property["description"]), "{}: property {} needs a description", where, repr(name));
  }
  const auto is_property = [&](const Json& each) {
    const auto* const name = each.get_if<std::string>();
    return name != nullptr && properties->contains(*name);
  };
  // `find` tells a missing member from one that is null: without "required" the schema passes, but
  // a null there is no list and fails. With the single property "a", [] and ["a"] pass and ["a",
  // "b"] fails.
  const Json* const required = schema.as<JsonObject>().find("required");
  const auto* const names = required == nullptr ? nullptr : required->get_if<JsonArray>();
  require(required == nullptr || (names != nullptr && std::ranges::all_of(*names, is_property)),
          "{}: required must list properties the schema has", where);
}

/// Sorts by text, and numbers before texts.
bool sorts_before(const Json& one, const Json& other) {
  // False sorts before true, which puts whatever isn't a text first. Numbers are compared as texts
  // too, so 10 comes before 9.
  const auto key = [](const Json& value) { return std::pair(value.is<std::string>(), to_text(value)); };
  return key(one) < key(other);
}

// Reads the whole list before it throws, so that one message names all unknown entries. The result
// keeps the list's order and its duplicates, and an empty list gives an empty vector, which the
// caller must refuse if it needs an entry.
template <text::Enumeration Enum>
std::vector<Enum> enumerators_in(const Json& value, const std::string& where) {
  const auto* const list = value.get_if<JsonArray>();
  require(list != nullptr, "{} must be a list", where);
  std::vector<Enum> enumerators;
  JsonArray unknown;
  for (const Json& each : *list) {
    const auto* const text = each.get_if<std::string>();
    // An entry that isn't a text can't name a member, so ["ui", 5, "x"] leaves 5 and "x" as
    // unknown.
    const auto member = text == nullptr ? std::nullopt : text::member_of<Enum>(*text);
    member ? enumerators.push_back(*member) : unknown.push_back(each);
  }
  std::ranges::sort(unknown, sorts_before);
  require(unknown.empty(), "{}: unknown {}, expected some of {}", where, repr(unknown),
          repr(text::array_of(text::TEXTS<Enum>)));
  return enumerators;
}

/// Returns the members' names that aren't known, sorted, as a message lists them.
JsonArray unknown_names(const JsonObject& members, const auto& known) {
  // The set puts the names in order, so the message doesn't depend on the order of the members.
  std::set<std::string> unknown;
  for (const auto& [name, value] : members) {
    if (std::ranges::find(known, name) == known.end()) {
      unknown.insert(name);
    }
  }
  return text::array_of(unknown);
}

Hints hints_in(const JsonObject& raw) {
  Hints hints;
  // Walks the known hints, not the given ones: a missing hint stays false, and an unknown one goes
  // unnoticed here. `parse_tool` must therefore reject unknown names first.
  for (const auto& [name, member] : HINTS) {
    if (const Json* const value = raw.find(name)) {
      require(value->is<bool>(), "hint {} must be true or false", name);
      hints.*member = value->as<bool>();
    }
  }
  return hints;
}

}  // namespace

JsonObject Hints::to_dict() const {
  JsonObject json;
  // Writes the hints that are false as well. Since reading and writing both go through HINTS, a
  // new hint must be entered there to take part in either.
  for (const auto& [name, member] : HINTS) {
    json.set(name, this->*member);
  }
  return json;
}

// The checks come before the moves below, because they still read the fields of `declared`, and
// because `as` relies on the types that they have established.
ToolDeclaration::ToolDeclaration(UncheckedTool declared) {
  const std::string where = "tool " + repr(declared.name);
  require(is_name(declared.name), "{}: the name must match {}", where, NAME_PATTERN);
  require(has_text(declared.description), "{}: description is required", where);
  check_schema(declared.input_schema, where);
  require(declared.hints.has_value(), "{}: hints must be Hints", where);
  audience = enumerators_in<Audience>(declared.audience, where + ": audience");
  require(!audience.empty(), "{}: audience must not be empty", where);
  requirements = enumerators_in<Requirement>(declared.requirements, where + ": requires");
  // A value that isn't a number counts as 0 and so fails the same test as a real 0. 120 is still
  // allowed, 120.5 isn't.
  const double seconds = declared.timeout_s.number().value_or(0);
  require(seconds > 0 && seconds <= MAX_TIMEOUT_S, "{}: timeout_s must be a number above 0 and at most {}", where,
          MAX_TIMEOUT_S);

  name = declared.name.as<std::string>();
  description = declared.description.as<std::string>();
  input_schema = text::or_empty<JsonObject>(std::move(declared.input_schema));
  hints = *declared.hints;
  timeout_s = std::move(declared.timeout_s);
}

JsonObject ToolDeclaration::to_dict() const {
  return {
      {"name", name},
      {"description", description},
      {"input_schema", input_schema},
      {"hints", hints.to_dict()},
      {"audience", text::array_of(audience)},
      {"timeout_s", timeout_s},
      {"requires", text::array_of(requirements)},
  };
}

void Tools::check() const {
  // The views point into the names of `tools`, which stay in place while this runs. `insert`
  // reports false for a name that is already there.
  std::set<std::string_view> names;
  for (const ToolDeclaration& tool : tools) {
    require(names.insert(tool.name).second, "tool {} is declared twice", repr(tool.name));
  }
}

JsonObject Tools::to_dict() const {
  return {{"tools", text::array_of(tools, &ToolDeclaration::to_dict)}, {"instructions", instructions}};
}

ToolDeclaration parse_tool(const Json& raw, const std::string& where) {
  const auto* const fields = raw.get_if<JsonObject>();
  require(fields != nullptr, "{}: a declaration must be an object", where);
  const JsonArray unknown = unknown_names(*fields, DECLARATION_FIELDS);
  require(unknown.empty(), "{}: unknown fields {}", where, repr(unknown));

  // The name hasn't been checked yet and may be of any type; `repr` only shows it, so that later
  // messages say which tool they mean.
  const std::string place = fmt::format("{} {}", where, repr(raw["name"]));
  const auto* const hints = raw["hints"].get_if<JsonObject>();
  require(hints != nullptr, "{}: hints are required and must be an object", place);
  const JsonArray unknown_hints = unknown_names(*hints, HINT_NAMES);
  require(unknown_hints.empty(), "{}: unknown hints {}", place, repr(unknown_hints));
  // Only presence counts here: a null name passes and is refused by the constructor. Hints were
  // required above, and the three remaining fields have defaults.
  for (const char* const key : {"name", "description", "input_schema"}) {
    require(fields->contains(key), "{}: {} is required", place, key);
  }

  UncheckedTool declared{raw["name"], raw["description"], raw["input_schema"], hints_in(*hints)};
  // Keeps the default only if the field is missing. An explicit null replaces it, and the
  // constructor then refuses it: a null timeout_s counts as 0, and a null audience is no list.
  const auto take = [&](std::string_view key, Json& field) {
    if (const Json* const value = fields->find(key)) {
      field = *value;
    }
  };
  take("audience", declared.audience);
  take("timeout_s", declared.timeout_s);
  take("requires", declared.requirements);
  return ToolDeclaration(std::move(declared));
}

Tools parse_tools(const Json& raw, const std::string& where) {
  const auto* const fields = raw.get_if<JsonObject>();
  require(fields != nullptr, "{}: the answer must be an object", where);
  Tools offered;
  if (const Json* const tools = fields->find("tools")) {
    const auto* const list = tools->get_if<JsonArray>();
    require(list != nullptr, "{}: tools must be a list", where);
    for (std::size_t i = 0; i < list->size(); ++i) {
      // The index goes into the messages, so the third entry is called "tools[2]" when `where` is
      // "tools".
      offered.tools.push_back(parse_tool((*list)[i], fmt::format("{}[{}]", where, i)));
    }
  }
  offered.check();
  if (const Json* const instructions = fields->find("instructions")) {
    require(instructions->is<std::string>(), "instructions must be a string");
    offered.instructions = instructions->as<std::string>();
  }
  return offered;
}

}  // namespace qv_sdk::tools
