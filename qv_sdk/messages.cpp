#include "qv_sdk/messages.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <set>

#include "qv_sdk/text/split.hpp"

namespace qv_sdk::messages {
namespace {

using text::Json;
using text::JsonArray;
using text::JsonObject;

/// Sets a member without copying its value. An initializer list would copy it, and a batch of records is too large for
/// that.
Message with(Message message, std::string_view key, Json value) {
  message.set(key, std::move(value));
  return message;
}

std::string sorted_keys(const Message& message) {
  std::set<std::string_view> keys;
  for (const auto& [key, value] : message) {
    keys.insert(key);
  }
  return text::repr(JsonArray(keys.begin(), keys.end()));
}

std::int64_t process_id_in(const Json& value) {
  if (const auto number = text::to_integer(value)) {
    return *number;
  }
  throw HandshakeError("the handshake's pid is no integer: " + text::repr(value));
}

}  // namespace

std::string plugin_address(std::string_view plugin_id) { return fmt::format("{}{}", PLUGIN_OWNER, plugin_id); }
std::string run_address(std::string_view run_id) { return fmt::format("run:{}", run_id); }
std::string probe_address(std::string_view token) { return fmt::format("probe:{}", token); }
std::string tools_address(std::string_view plugin_id) { return fmt::format("tools:{}", plugin_id); }
std::string handler_address(std::string_view scheme) { return fmt::format("handler:{}", scheme); }
std::string_view role_of(std::string_view address) { return text::before_first(address, ":"); }

Message envelope(MessageClass message_class, std::string_view to, JsonObject fields) {
  Message message{{std::string(CLASS_KEY), message_class}, {std::string(TO_KEY), to}};
  message.update(std::move(fields));
  return message;
}

Message state(JsonArray records) { return with(envelope(STATE), "records", std::move(records)); }

Message progress(JsonArray rows, JsonArray transfers, JsonArray waiting, bool finding) {
  Message message = with(envelope(PROGRESS), "rows", std::move(rows));
  if (!transfers.empty()) {
    message.set("transfers", std::move(transfers));
  }
  if (!waiting.empty()) {
    message.set("waiting", std::move(waiting));
  }
  if (finding) {
    message.set("finding", true);
  }
  return message;
}

Message log(std::string_view key, JsonObject params, std::optional<std::string_view> category,
            std::optional<std::string_view> request_id) {
  return envelope(LOG, CORE,
                  {{"key", key}, {"params", std::move(params)}, {"category", category}, {"request_id", request_id}});
}

Message relay(JsonObject payload) { return with(envelope(RELAY), "payload", std::move(payload)); }

Message rpc(std::string_view request_id, std::string_view method, JsonObject params) {
  return with(envelope(RPC, CORE, {{"request_id", request_id}, {"method", method}}), "params", std::move(params));
}

Message control(std::string_view action, std::string_view to, JsonObject fields) {
  Message message{{std::string(CLASS_KEY), CONTROL},
                  {std::string(FROM_KEY), CORE},
                  {std::string(TO_KEY), to},
                  {std::string(ACTION_KEY), action}};
  message.update(std::move(fields));
  return message;
}

Message handshake(std::string_view sdk_version, std::int64_t pid) {
  return {{"handshake", PROTOCOL_VERSION}, {"sdk_version", sdk_version}, {"pid", pid}};
}

Handshake parse_handshake(const Message& message) {
  const Json& version = message["handshake"];
  if (version.is_null()) {
    throw HandshakeError("first frame is not a handshake: " + sorted_keys(message));
  }
  if (version.number() != PROTOCOL_VERSION) {
    throw HandshakeError(
        fmt::format("protocol mismatch: worker speaks {}, core speaks {}", text::to_text(version), PROTOCOL_VERSION));
  }
  const Json* const sdk_version = message.find("sdk_version");
  const Json* const pid = message.find("pid");
  return {.protocol_version = PROTOCOL_VERSION,
          .sdk_version = sdk_version == nullptr ? "unknown" : text::to_text(*sdk_version),
          .pid = pid == nullptr ? -1 : process_id_in(*pid)};
}

std::optional<MessageClass> known_class(const Message& message) {
  const auto* const name = message[CLASS_KEY].get_if<std::string>();
  return name == nullptr ? std::nullopt : text::member_of<MessageClass>(*name);
}

MessageClass class_of(const Message& message) {
  if (const auto found = known_class(message)) {
    return *found;
  }
  throw UnknownMessageClass("unknown message class: " + text::repr(message[CLASS_KEY]));
}

bool is_durable(const Message& message) {
  const auto found = known_class(message);
  return found && std::ranges::find(DURABLE_CLASSES, *found) != DURABLE_CLASSES.end();
}

Message stamp_sender(Message message, std::string_view sender) { return with(std::move(message), FROM_KEY, sender); }

bool expects_reply(const Message& message) { return text::is_true(message["request_id"]); }

}  // namespace qv_sdk::messages
