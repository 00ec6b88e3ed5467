/*
 * Turns a tool's raw answer, or a refusal by the core, into the CallOutcome that the caller gets.
 * `read_answer` takes the answer apart: an error goes through `to_refusal` and `Refused::outcome`,
 * the same way as the core's own refusals, and a result is marked, written as text and given its
 * images. Faults inside a tool are logged here, and the caller gets a general message instead.
 */
#include "qv_core/mcp/outcome.hpp"

#include <fmt/core.h>

#include "qv_core/mcp/untrusted.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/quote.hpp"

namespace qv_core::mcp {
namespace {

namespace text = qv_sdk::text;
using text::Json;
using text::JsonArray;
using text::JsonObject;

// These lines appear in the log under "wrapper", not under the file's name.
constexpr qv_sdk::Logger LOG("qv_core.mcp.wrapper");

constexpr const char* STOPPED_TEXT =
    "The person stopped the agent in Quivane. Wait until they resume it; do not retry.";

// Codes without a case of their own, such as INVALID_ARGUMENTS or one that a tool made up, count
// as ERROR.
agent::Outcome outcome_of(std::string_view code) {
  return code == AGENT_STOPPED ? agent::Outcome::STOPPED
         : code == TIMEOUT     ? agent::Outcome::TIMEOUT
         : code == INTERNAL    ? agent::Outcome::CRASH
                               : agent::Outcome::ERROR;
}

// Leaves out, without a warning, an image whose type doesn't start with "image/" or whose data is
// no string. Other members of an image are not passed on. Whether the data is proper Base64 isn't
// checked.
JsonArray valid_images(Json raw) {
  JsonArray images;
  for (const JsonObject& image : text::objects_in(std::move(raw))) {
    const auto* const mime = image["mime"].get_if<std::string>();
    if (mime != nullptr && mime->starts_with("image/") && image["data"].is<std::string>()) {
      images.emplace_back(JsonObject{{"mime", *mime}, {"data", image["data"]}});
    }
  }
  return images;
}

/// Returns the value, with its untrusted texts marked if it is for an agent.
JsonObject mark_untrusted(JsonObject value, const Json& pointers, std::string_view tool, bool is_for_agent) {
  const auto* const pointer_list = pointers.get_if<JsonArray>();
  if (!is_for_agent || pointer_list == nullptr) {
    return value;
  }
  return text::or_empty<JsonObject>(wrap(std::move(value), *pointer_list, tool));
}

// The order of the checks matters. A stopped agent gets the core's own wording, whatever the tool
// wrote. A missing code or INTERNAL means a fault, whose message goes to the log and not to the
// caller. What remains is a refusal that the tool intended, and its code, message and hint are
// kept.
Refused to_refusal(std::string_view tool, JsonObject error, bool is_for_agent) {
  const std::string code = text::text_or_empty(error["code"]);
  if (code == AGENT_STOPPED) {
    return stopped();
  }
  if (code.empty() || code == INTERNAL) {
    LOG.warning("tool {} failed in its plugin: {}", tool, text::quote(to_text(error["message"])));
    return failed(tool);
  }
  std::optional<JsonObject> details;
  if (Json error_details = error.move_out("details"); error_details.is<JsonObject>()) {
    // The pointers are resolved within the details, so they mark nothing in the message or the
    // hint.
    details =
        mark_untrusted(text::or_empty<JsonObject>(std::move(error_details)), error["untrusted"], tool, is_for_agent);
  }
  const std::string message = text::text_or_empty(error["message"]);
  // The message is never empty: an error with just the code "NOT_FOUND" reads "NOT_FOUND:
  // NOT_FOUND".
  return {code, message.empty() ? code : message, optional_text(error["hint"]), std::move(details)};
}

}  // namespace

CallOutcome Refused::outcome() const {
  JsonObject error{{"code", code_}, {"message", what()}};
  error.set_present({{"hint", hint_}, {"details", details_}});
  std::string message = fmt::format("{}: {}", code_, what());
  // An empty hint or empty details get no line in the text, though the structured form still has
  // them.
  if (hint_ && !hint_->empty()) {
    message += "\nHint: " + *hint_;
  }
  if (details_ && !details_->empty()) {
    message += "\nDetails: " + text::write_json(*details_, text::SPACED);
  }
  return {.structured = {{"error", std::move(error)}},
          .text = std::move(message),
          .is_error = true,
          .outcome = outcome_of(code_),
          .code = code_};
}

Refused stopped() { return {AGENT_STOPPED, STOPPED_TEXT}; }

Refused closed() { return {CONNECTION_LOST, "Quivane was closed during the call.", std::string(MAY_HAVE_WORKED)}; }

Refused failed(std::string_view tool) {
  return {INTERNAL, fmt::format("The tool {} failed; the details are in Quivane's log.", text::quote(tool))};
}

ToolAnswer read_answer(std::string_view tool, JsonObject answer, bool is_for_agent) {
  // Taken out before the error is looked at, so that a refused call can have its activity line
  // too.
  Json activity = is_for_agent ? answer.move_out("activity") : Json();
  // An error object takes precedence: a result beside it is ignored.
  if (Json error = answer.move_out("error"); error.is<JsonObject>()) {
    return {to_refusal(tool, text::or_empty<JsonObject>(std::move(error)), is_for_agent).outcome(),
            std::move(activity)};
  }
  if (!answer["result"].is<JsonObject>()) {
    LOG.warning("tool {} answered without a result: {}", tool, repr(answer));
    return {failed(tool).outcome()};
  }
  JsonObject result =
      mark_untrusted(text::or_empty<JsonObject>(answer.move_out("result")), answer["untrusted"], tool, is_for_agent);
  // Written after the marking, so that the text carries the marks as well, and before `result` is
  // moved away below.
  std::string result_text = text::write_json(result, text::COMPACT);
  return {{.structured = std::move(result),
           .text = std::move(result_text),
           .images = valid_images(answer.move_out("images"))},
          std::move(activity)};
}

}  // namespace qv_core::mcp
