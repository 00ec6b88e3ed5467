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

bool is_empty(const Json& value) { return value.is_null() || value == Json(""); }

bool has(const Json& list, const Json& value) {
  const auto* const elements = list.get_if<JsonArray>();
  return elements != nullptr && std::ranges::find(*elements, value) != elements->end();
}

/// Returns whether the schema names `value`, which is null or an empty text. A `$ref` may lead to it, so it counts too.
bool takes(const Json& schema, const Json& value) {
  const auto* const rules = schema.get_if<JsonObject>();
  if (rules == nullptr) {
    return false;
  }
  const Json* const constant = rules->find("const");
  const auto one_takes = [&](const char* name) {
    return std::ranges::any_of(text::or_empty<JsonArray>(schema[name]),
                               [&](const Json& each) { return takes(each, value); });
  };
  return rules->contains("$ref") || (constant != nullptr && *constant == value) || has(schema["enum"], value) ||
         (value.is_null() && (schema["type"] == Json("null") || has(schema["type"], "null"))) || one_takes("anyOf") ||
         one_takes("oneOf");
}

std::string place_of(const Path& path) {
  return path.empty() ? "(arguments)" : text::replace_invalid(fmt::format("{}", fmt::join(path, "/")));
}

/// Returns the path to the first text or name with a lone surrogate, which no file can hold, or `std::nullopt`.
std::optional<Path> half_character_in(const Json& value) {
  const auto in_part = [](const std::string& name, const Json& part) {
    std::optional<Path> way = text::is_utf8(name) ? half_character_in(part) : Path();
    if (way) {
      way->insert(way->begin(), name);
    }
    return way;
  };
  std::optional<Path> way;
  if (const auto* const written = value.get_if<std::string>(); written != nullptr && !text::is_utf8(*written)) {
    way.emplace();
  } else if (const auto* const members = value.get_if<JsonObject>()) {
    for (auto member = members->begin(); member != members->end() && !way; ++member) {
      way = in_part(member->name, member->value);
    }
  } else if (const auto* const elements = value.get_if<JsonArray>()) {
    for (std::size_t i = 0; i < elements->size() && !way; ++i) {
      way = in_part(std::to_string(i), (*elements)[i]);
    }
  }
  return way;
}

JsonObject error_of(const std::string& place, std::string_view rule, std::string_view message) {
  return {{"path", place}, {"rule", rule}, {"message", text::cut(message, MAX_ERROR_LENGTH)}};
}

}  // namespace

JsonObject sent(const JsonObject& schema, JsonObject arguments) {
  const Json& properties = schema["properties"];
  std::vector<text::JsonMember> given = std::move(arguments).release();
  std::erase_if(given, [&](const text::JsonMember& argument) {
    const Json& property = properties[argument.name];
    return is_empty(argument.value) && !property.is_null() && !has(schema["required"], argument.name) &&
           !takes(property, argument.value);
  });
  return JsonObject(std::move(given));
}

void check(const ArgumentSchema& schema, const JsonObject& arguments) {
  if (const auto path = half_character_in(arguments)) {
    const std::string place = place_of(*path);
    throw Refused(INVALID_ARGUMENTS, place + ": the text has a lone surrogate, which no file can hold.",
                  "Send the text as valid Unicode.",
                  JsonObject{{"errors", JsonArray{error_of(place, "encoding", "lone surrogate")}}});
  }
  std::multimap<Path, const ArgumentFault*> by_path;
  const std::vector<ArgumentFault> faults = schema.faults_in(arguments);
  for (const ArgumentFault& fault : faults) {
    by_path.emplace(fault.path, &fault);
  }
  JsonArray errors;
  for (const auto& [path, fault] : by_path) {
    if (errors.size() < MAX_ERRORS) {
      errors.emplace_back(error_of(place_of(path), fault->rule, fault->message));
    }
  }
  if (!errors.empty()) {
    const std::string first =
        fmt::format("{}: {}", to_text(errors.front()["path"]), to_text(errors.front()["message"]));
    throw Refused(INVALID_ARGUMENTS, first, "Fix the arguments to match the tool's input schema from tools/list.",
                  JsonObject{{"errors", std::move(errors)}});
  }
}

}  // namespace qv_core::mcp
