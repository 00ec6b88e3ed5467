/*
 * Checks the parts of a tool call's answer and turns them into JSON objects. The `check` methods
 * throw at the first broken rule, while the `to_dict` methods convert what they hold without
 * checking it, so a caller that needs a valid answer checks first. The checks of a result and of a
 * refusal don't descend into images or an activity, which have checks of their own.
 */
#include "qv_sdk/tools/answer.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_sdk/support/base64.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/json_pointer.hpp"
#include "qv_sdk/tools/checks.hpp"

namespace qv_sdk::tools {
namespace {

using text::Json;
using text::JsonArray;
using text::JsonObject;

void require(bool holds, const std::string& refusal) {
  if (!holds) {
    throw std::invalid_argument(refusal);
  }
}

// Tests by hand what CODE_PATTERN describes, so the two must change together: "NOT_FOUND_2"
// passes, while "_A", "2A" and "" don't.
bool is_code(const Json& value) {
  const auto* const code = value.get_if<std::string>();
  const auto is_capital = [](char c) { return c >= 'A' && c <= 'Z'; };
  return code != nullptr && !code->empty() && is_capital(code->front()) &&
         std::ranges::all_of(*code, [&](char c) { return is_capital(c) || text::is_digit(c) || c == '_'; });
}

// Resolves the pointers only for the exception that a dead one causes, and drops the places found.
// An empty list passes for any document.
void check_pointers(const JsonArray& pointers, const Json& document) {
  for (const Json& pointer : pointers) {
    text::resolve_pointer(document, pointer);
  }
}

Json dict_of(const std::optional<Activity>& activity) { return activity ? Json(activity->to_dict()) : Json(); }

Json unless_empty(const JsonArray& pointers) { return pointers.empty() ? Json() : Json(pointers); }

}  // namespace

void Image::check() const {
  const auto* const type = mime.get_if<std::string>();
  require(type != nullptr && type->starts_with("image/"), "an image needs an image/* type, got " + repr(mime));
  require(!data.empty(), "an image needs its bytes");
}

JsonObject Image::to_dict() const { return {{"mime", mime}, {"data", base64(data)}}; }

void Activity::check() const {
  require(has_text(key), "an activity line needs its key");
  require(params.is<JsonObject>(), fmt::format("activity {}: params must be a mapping", repr(key)));
}

JsonObject Activity::to_dict() const {
  return {{"key", key}, {"params", params}, {"site", site}, {"off_site", off_site}, {"page", page}, {"ask", ask}};
}

void ToolResult::check() const {
  require(result.is<JsonObject>(), "a tool's result must be a mapping: it travels as an object");
  check_pointers(untrusted, result);
}

JsonObject ToolResult::to_dict() const {
  JsonObject json{{"result", result}};
  json.set_present({{"images", images.empty() ? Json() : text::array_of(images, &Image::to_dict)},
                    {"activity", dict_of(activity)},
                    {"untrusted", unless_empty(untrusted)}});
  return json;
}

void Refusal::check() const {
  require(is_code(code), "a refusal's code is UPPER_SNAKE, got " + repr(code));
  const std::string whose = "refusal " + to_text(code);
  require(has_text(message), whose + ": the message is required");
  require(details.is_null() || details.is<JsonObject>(), whose + ": details must be a mapping");
  // This comes before the pointers are resolved, so that ["/a"] without details gets a message
  // that names the refusal.
  require(untrusted.empty() || !details.is_null(), whose + ": untrusted points into details, and there are none");
  check_pointers(untrusted, details);
}

JsonObject Refusal::to_dict() const {
  JsonObject json{{"code", code}, {"message", message}};
  json.set_present({{"hint", hint}, {"details", details}, {"untrusted", unless_empty(untrusted)}});
  return json;
}

JsonObject Refusal::to_answer() const {
  JsonObject json{{"error", to_dict()}};
  json.set_present({{"activity", dict_of(activity)}});
  return json;
}

// The base class is initialised first, so it reads the code and the message before the move takes
// them. The check runs last: an invalid refusal leaves as the exception of `Refusal::check`, not
// as a ToolError.
ToolError::ToolError(Refusal refusal)
    : std::runtime_error(fmt::format("{}: {}", to_text(refusal.code), to_text(refusal.message))),
      refusal_(std::move(refusal)) {
  refusal_.check();
}

}  // namespace qv_sdk::tools
