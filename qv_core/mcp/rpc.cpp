/*
 * Builds and takes apart the JSON-RPC and MCP objects that both ends of a connection need. The
 * functions keep no state and work only on their arguments.
 */
#include "qv_core/mcp/rpc.hpp"

#include <algorithm>

#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/version.hpp"

namespace qv_core::mcp {

namespace text = qv_sdk::text;
using text::Json;
using text::JsonObject;

JsonObject rpc_result(Json id, JsonObject result) {
  return {{"jsonrpc", "2.0"}, {"id", std::move(id)}, {"result", std::move(result)}};
}

JsonObject rpc_error(Json id, int code, std::string_view message) {
  return {{"jsonrpc", "2.0"}, {"id", std::move(id)}, {"error", JsonObject{{"code", code}, {"message", message}}}};
}

std::span<const Json> messages_in(const Json& message) {
  const auto* const batch = message.get_if<text::JsonArray>();
  // A single message is viewed in place as a span of one, without a copy; an empty batch gives an
  // empty span.
  return batch != nullptr ? std::span(*batch) : std::span(&message, 1);
}

std::optional<JsonObject> optional_object(Json value) {
  // Has to come before the type check, which would reject null: null gives an empty object, while
  // the string "x" gives `std::nullopt`.
  if (!is_true(value)) {
    return JsonObject();
  }
  auto* const object = value.get_if<JsonObject>();
  return object != nullptr ? std::optional(std::move(*object)) : std::nullopt;
}

JsonObject handshake(const JsonObject& params, std::string_view instructions) {
  const auto* const requested = params["protocolVersion"].get_if<std::string>();
  const bool is_known =
      requested != nullptr && std::ranges::find(HANDSHAKE_VERSIONS, *requested) != HANDSHAKE_VERSIONS.end();
  // A request for 2025-03-26 gets that version back; an unknown or missing one gets 2025-11-25, so
  // the list has to stay sorted. `listChanged` is false because clients aren't notified of changed
  // tools.
  return {
      {"protocolVersion", is_known ? std::string_view(*requested) : HANDSHAKE_VERSIONS.back()},
      {"capabilities", JsonObject{{"tools", JsonObject{{"listChanged", false}}}}},
      {"serverInfo", JsonObject{{"name", SERVER_NAME}, {"title", SERVER_TITLE}, {"version", qv_sdk::VERSION}}},
      {"instructions", instructions},
  };
}

std::string client_of(const JsonObject& params) {
  const Json& info = params["clientInfo"];
  // Trimming removes the joining space if a part is missing: no name and version "1.2" give "1.2".
  return std::string(text::trim(text_or_empty(info["name"]) + ' ' + text_or_empty(info["version"])));
}

}  // namespace qv_core::mcp
