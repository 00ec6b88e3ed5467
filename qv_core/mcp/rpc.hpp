#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

/// What an AI app is told in MCP, which is JSON-RPC 2.0, be it by the core or by the bridge while there is no core.
namespace qv_core::mcp {

/// The versions of MCP that begin with a handshake, the oldest first.
inline constexpr auto HANDSHAKE_VERSIONS =
    std::to_array<std::string_view>({"2024-11-05", "2025-03-26", "2025-06-18", "2025-11-25"});

inline constexpr std::string_view SERVER_NAME = "quivane";
inline constexpr std::string_view SERVER_TITLE = "Quivane";

inline constexpr int PARSE_ERROR = -32700;
inline constexpr int INVALID_REQUEST = -32600;
inline constexpr int METHOD_NOT_FOUND = -32601;
inline constexpr int INVALID_PARAMS = -32602;
inline constexpr int INTERNAL_ERROR = -32603;

qv_sdk::text::JsonObject rpc_result(qv_sdk::text::Json id, qv_sdk::text::JsonObject result);
qv_sdk::text::JsonObject rpc_error(qv_sdk::text::Json id, int code, std::string_view message);

/// The messages of a batch, or the only one.
std::span<const qv_sdk::text::Json> messages_in(const qv_sdk::text::Json& sent);

/// An object that may be left out, or be empty in any other way. Nothing for any other value.
std::optional<qv_sdk::text::JsonObject> given_object(qv_sdk::text::Json value);

/// The answer to `initialize`, with the version that the app has asked for or else the newest.
qv_sdk::text::JsonObject handshake(const qv_sdk::text::JsonObject& params, std::string_view instructions);

/// How an AI app calls itself in its `initialize`: "name version". Empty when it doesn't.
std::string client_of(const qv_sdk::text::JsonObject& params);

}  // namespace qv_core::mcp
