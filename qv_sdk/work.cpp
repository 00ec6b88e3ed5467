/*
 * Converts work orders, attempt outcomes and failures to JSON objects and back, so that they can
 * pass between processes. An outcome carries a tag that names its alternative, and a failure
 * carries a flag for whether it is transient. Reading is strict about what an attempt can't do
 * without and lenient about the rest. Each writer and its reader must use the same keys.
 */
#include "qv_sdk/work.hpp"

#include <fmt/format.h>

#include <boost/core/demangle.hpp>
#include <typeinfo>

#include "qv_sdk/text/real.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::work {
namespace {

using text::Json;
using text::JsonObject;
using text::or_empty;

constexpr const char* OUTCOME_TAG = "outcome";

std::string required_text(const JsonObject& payload, const char* key) { return to_text(required(payload, key)); }

// Anything but an object counts as absent, so a malformed value raises no error here.
std::optional<JsonObject> optional_mapping(const Json& value) {
  return value.is<JsonObject>() ? std::optional(value.as<JsonObject>()) : std::nullopt;
}

std::int64_t size_in(const Json& value) {
  if (const auto size = to_integer(value)) {
    return *size;
  }
  throw std::invalid_argument("size must be a whole number, got " + repr(value));
}

// Takes a number or a text that holds one. Null gives no value, while any other value, such as a
// text without a number, throws.
std::optional<double> seconds_in(const Json& value) {
  const auto seconds = value.is<std::string>() ? text::read_real(value.as<std::string>()) : value.number();
  if (!seconds && !value.is_null()) {
    throw std::invalid_argument("retry_after must be a number, got " + repr(value));
  }
  return seconds;
}

// There is one json_of for each alternative of AttemptOutcome, and outcome_to_wire picks it by
// overload. A new alternative needs its own, or std::visit doesn't compile, and also a branch in
// outcome_from_wire.
JsonObject json_of(const Completed& outcome) {
  return {{OUTCOME_TAG, "completed"},        {"key", outcome.key},
          {"path", outcome.path.string()},   {"size", outcome.size},
          {"resumed", outcome.resumed},      {"resume", outcome.resume},
          {"recognised", outcome.recognised}};
}

JsonObject json_of(const Filtered& outcome) {
  return {{OUTCOME_TAG, "filtered"}, {"key", outcome.key}, {"reason", outcome.reason}};
}

JsonObject json_of(const Redirected& outcome) {
  return {
      {OUTCOME_TAG, "redirected"}, {"key", outcome.key}, {"url", outcome.url}, {"drop_cookies", outcome.drop_cookies}};
}

// A key "k" with the parameter status 404 gives "k(status=404)". Without parameters it is the bare
// key.
std::string log_line(const std::string& key, const JsonObject& params) {
  std::vector<std::string> shown;
  for (const auto& [name, value] : params) {
    shown.push_back(name + '=' + repr(value));
  }
  return shown.empty() ? key : fmt::format("{}({})", key, fmt::join(shown, ", "));
}

}  // namespace

JsonObject WorkOrder::to_wire() const {
  return {{"key", key},
          {"url", url},
          {"destination_root", destination_root.string()},
          {"relative_path", relative_path},
          {"transport", transport},
          {"known", known},
          {"part_path", part_path},
          {"resume", resume}};
}

WorkOrder WorkOrder::from_wire(const JsonObject& payload) {
  // The four fields read with required_text must be present. The others fall back to an empty
  // object or to no value.
  return {.key = required_text(payload, "key"),
          .url = required_text(payload, "url"),
          .destination_root = text::to_path(required_text(payload, "destination_root")),
          .relative_path = required_text(payload, "relative_path"),
          .transport = or_empty<JsonObject>(payload["transport"]),
          .known = or_empty<JsonObject>(payload["known"]),
          .part_path = optional_text(payload["part_path"]),
          .resume = optional_mapping(payload["resume"])};
}

JsonObject outcome_to_wire(const AttemptOutcome& outcome) {
  return std::visit([](const auto& alternative) { return json_of(alternative); }, outcome);
}

AttemptOutcome outcome_from_wire(const JsonObject& payload) {
  // A payload without a tag matches none of the branches and ends at the throw below, like one
  // with an unknown tag.
  const Json& tag = payload[OUTCOME_TAG];
  if (tag == "completed") {
    return Completed{.key = required_text(payload, "key"),
                     .path = text::to_path(required_text(payload, "path")),
                     .size = size_in(required(payload, "size")),
                     .resumed = is_true(payload["resumed"]),
                     .resume = optional_mapping(payload["resume"]),
                     .recognised = is_true(payload["recognised"])};
  }
  if (tag == "filtered") {
    return Filtered{.key = required_text(payload, "key"), .reason = optional_text(payload["reason"])};
  }
  if (tag == "redirected") {
    return Redirected{.key = required_text(payload, "key"),
                      .url = required_text(payload, "url"),
                      .drop_cookies = is_true(payload["drop_cookies"])};
  }
  throw std::invalid_argument("unknown outcome tag: " + repr(tag));
}

// The base class is initialised before the members, so log_line still sees the key and the
// parameters before they are moved away.
TransferError::TransferError(std::string key, JsonObject params)
    : std::runtime_error(log_line(key, params)), key_(std::move(key)), params_(std::move(params)) {}

Headers normalised(const JsonObject& headers) {
  Headers result;
  for (const auto& [name, value] : headers) {
    result[text::lower(name)] = to_text(value);
  }
  return result;
}

std::string in_short(const std::exception& error) {
  // what() of a TransferError is a line for the log, so its "detail" is used instead, or its key
  // if the detail is missing, empty or not a text.
  if (const auto* const failure = dynamic_cast<const TransferError*>(&error)) {
    const auto* const detail = failure->params()["detail"].get_if<std::string>();
    return detail != nullptr && !detail->empty() ? *detail : failure->key();
  }
  const std::string message = error.what();
  // Without a message the type has to do, stripped of its namespaces: "a::b::Broken" becomes
  // "Broken".
  return message.empty() ? std::string(text::after_last(boost::core::demangle(typeid(error).name()), ":")) : message;
}

JsonObject failure_to_wire(const TransferError& error) {
  // The dynamic type decides. Whatever isn't a TransientError is sent as not transient, with a
  // null retry_after.
  const auto* const transient = dynamic_cast<const TransientError*>(&error);
  return {{"key", error.key()},
          {"params", error.params()},
          {"transient", transient != nullptr},
          {"retry_after", transient != nullptr ? transient->retry_after() : std::nullopt}};
}

std::variant<TransientError, PermanentError> failure_from_wire(const JsonObject& payload) {
  // A failure without a usable key still gets one, so that a damaged payload is reported as a
  // failed download.
  std::string key = is_true(payload["key"]) ? to_text(payload["key"]) : "download.failed";
  auto params = or_empty<JsonObject>(payload["params"]);
  // retry_after is read only for a transient failure, so an invalid one throws there but is
  // ignored in a permanent one. The headers of the result are empty, as they weren't sent.
  if (is_true(payload["transient"])) {
    return TransientError(std::move(key), std::move(params), seconds_in(payload["retry_after"]));
  }
  return PermanentError(std::move(key), std::move(params));
}

}  // namespace qv_sdk::work
