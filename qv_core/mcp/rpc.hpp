#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

/// What the core and the bridge share of MCP, which is JSON-RPC 2.0.
namespace qv_core::mcp {

/// The versions of MCP that begin with a handshake, oldest first.
inline constexpr auto HANDSHAKE_VERSIONS =
    std::to_array<std::string_view>({"2024-11-05", "2025-03-26", "2025-06-18", "2025-11-25"});

inline constexpr std::string_view SERVER_NAME = "quivane";
inline constexpr std::string_view SERVER_TITLE = "Quivane";

/// In a result's `_meta`: true if the tools or instructions of a plug-in may be missing, since it hasn't answered yet.
inline constexpr std::string_view INCOMPLETE = "quivane/incomplete";

inline constexpr int PARSE_ERROR = -32700;
inline constexpr int INVALID_REQUEST = -32600;
inline constexpr int METHOD_NOT_FOUND = -32601;
inline constexpr int INVALID_PARAMS = -32602;
inline constexpr int INTERNAL_ERROR = -32603;

qv_sdk::text::JsonObject rpc_result(qv_sdk::text::Json id, qv_sdk::text::JsonObject result);
qv_sdk::text::JsonObject rpc_error(qv_sdk::text::Json id, int code, std::string_view message);

/// Returns the messages of a batch, or the only one. The span is valid for as long as `message` is.
std::span<const qv_sdk::text::Json> messages_in(const qv_sdk::text::Json& message);

/// Returns an optional member that must be an object: an empty one for null and any other empty value, and
/// `std::nullopt` for a value of another type.
std::optional<qv_sdk::text::JsonObject> optional_object(qv_sdk::text::Json value);

/// Returns the result of `initialize`, with the version that the app asked for if it is known, otherwise the newest.
qv_sdk::text::JsonObject handshake(const qv_sdk::text::JsonObject& params, std::string_view instructions);

/// Returns what an AI app calls itself in its `initialize`, as "name version". Empty if it gives neither.
std::string client_of(const qv_sdk::text::JsonObject& params);

}  // namespace qv_core::mcp
