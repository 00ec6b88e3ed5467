/*
 * Prepares the arguments of a tool call and refuses those that break the tool's schema. `sent`
 * drops blank optional values; `check` drops nothing, so a blank counts as left out only if `sent`
 * ran first. `check` looks for text that can't be encoded before it asks the schema, and turns the
 * faults into one refusal with a short list.
 */
#include "qv_core/mcp/arguments.hpp"

#include <fmt/core.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <map>
#include <optional>

#include "qv_core/mcp/outcome.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::mcp {
namespace {

namespace text = qv_sdk::text;
using text::Json;
using text::JsonArray;
using text::JsonObject;

constexpr std::size_t MAX_ERRORS = 5;
constexpr std::size_t MAX_ERROR_LENGTH = 300;  // characters

using Path = std::vector<std::string>;

// Zero, false and an empty list or object don't count as empty.
bool is_empty(const Json& value) { return value.is_null() || value == Json(""); }

bool has(const Json& list, const Json& value) {
  const auto* const elements = list.get_if<JsonArray>();
  return elements != nullptr && std::ranges::find(*elements, value) != elements->end();
}

/// Returns whether the schema names `value`, which is null or an empty text. A `$ref` may lead to it, so it counts too.
bool allows(const Json& schema, const Json& value) {
  const auto* const rules = schema.get_if<JsonObject>();
  if (rules == nullptr) {
    return false;
  }
  // The pointer tells a missing `const` from one that is null, which allows null.
  const Json* const constant = rules->find("const");
  const auto any_allows = [&](const char* name) {
    return std::ranges::any_of(text::or_empty<JsonArray>(schema[name]),
                               [&](const Json& each) { return allows(each, value); });
  };
  // `{"type": "string"}` doesn't name an empty text, though it accepts one; `{"type": ["string",
  // "null"]}` names null. The reference isn't followed, so the recursion ends with the schema's
  // own nesting.
  return rules->contains("$ref") || (constant != nullptr && *constant == value) || has(schema["enum"], value) ||
         (value.is_null() && (schema["type"] == Json("null") || has(schema["type"], "null"))) || any_allows("anyOf") ||
         any_allows("oneOf");
}

std::string path_text(const Path& path) {
  // The path may contain the very name that has the lone surrogate, so that is replaced before the
  // text goes into a refusal.
  return path.empty() ? "(arguments)" : text::replace_invalid(fmt::format("{}", fmt::join(path, "/")));
}

/// Returns the path to the first text or name with a lone surrogate, which no file can hold, or `std::nullopt`.
std::optional<Path> find_lone_surrogate(const Json& value) {
  const auto in_part = [](const std::string& name, const Json& part) {
    // An empty path here means that the name itself is at fault; its value isn't looked at then.
    std::optional<Path> path = text::is_utf8(name) ? find_lone_surrogate(part) : Path();
    if (path) {
      // The path grows from the inside out: a bad second element of `tags` gives an empty path,
      // then `1` and at last `tags` go in front.
      path->insert(path->begin(), name);
    }
    return path;
  };
  std::optional<Path> path;
  if (const auto* const text_value = value.get_if<std::string>();
      text_value != nullptr && !text::is_utf8(*text_value)) {
    path.emplace();
  } else if (const auto* const members = value.get_if<JsonObject>()) {
    for (auto member = members->begin(); member != members->end() && !path; ++member) {
      path = in_part(member->name, member->value);
    }
  } else if (const auto* const elements = value.get_if<JsonArray>()) {
    for (std::size_t i = 0; i < elements->size() && !path; ++i) {
      path = in_part(std::to_string(i), (*elements)[i]);
    }
  }
  return path;
}

JsonObject error_entry(const std::string& path, std::string_view rule, std::string_view message) {
  return {{"path", path}, {"rule", rule}, {"message", text::truncated(message, MAX_ERROR_LENGTH)}};
}

}  // namespace

JsonObject sent(const JsonObject& schema, JsonObject arguments) {
  const Json& properties = schema["properties"];
  std::vector<text::JsonMember> members = std::move(arguments).release();
  // With an optional integer `limit`, `{"limit": "", "name": "x"}` becomes `{"name": "x"}`. A
  // required `limit` stays, for `check` to refuse. Blanks deeper down stay too, as only the top
  // level is looked at.
  std::erase_if(members, [&](const text::JsonMember& argument) {
    const Json& property = properties[argument.name];
    return is_empty(argument.value) && !property.is_null() && !has(schema["required"], argument.name) &&
           !allows(property, argument.value);
  });
  return JsonObject(std::move(members));
}

void check(const ArgumentSchema& schema, const JsonObject& arguments) {
  if (const auto path = find_lone_surrogate(arguments)) {
    const std::string path_as_text = path_text(*path);
    throw Refused(INVALID_ARGUMENTS, path_as_text + ": the text has a lone surrogate, which no file can hold.",
                  "Send the text as valid Unicode.",
                  JsonObject{{"errors", JsonArray{error_entry(path_as_text, "encoding", "lone surrogate")}}});
  }
  // Sorted by path, since the faults come in no particular order. The empty path is first, and
  // `items/10` comes before `items/2`, because the parts compare as text. The map points into
  // `faults`, which must stay unchanged meanwhile.
  std::multimap<Path, const ArgumentFault*> by_path;
  const std::vector<ArgumentFault> faults = schema.faults_in(arguments);
  for (const ArgumentFault& fault : faults) {
    by_path.emplace(fault.path, &fault);
  }
  JsonArray errors;
  for (const auto& [path, fault] : by_path) {
    if (errors.size() < MAX_ERRORS) {
      errors.emplace_back(error_entry(path_text(path), fault->rule, fault->message));
    }
  }
  if (!errors.empty()) {
    // Built before `errors` is moved into the refusal.
    const std::string first =
        fmt::format("{}: {}", to_text(errors.front()["path"]), to_text(errors.front()["message"]));
    throw Refused(INVALID_ARGUMENTS, first, "Fix the arguments to match the tool's input schema from tools/list.",
                  JsonObject{{"errors", std::move(errors)}});
  }
}

}  // namespace qv_core::mcp
