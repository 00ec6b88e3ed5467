#pragma once

#include <cstdint>

#include "qv_core/api/router.hpp"

/// Where AI apps reach the core's tools, the bridge on their behalf included. A request stands for itself: there is no
/// stream to open, and no session to end.
namespace qv_core::api {

inline constexpr std::uint64_t MCP_BODY_LIMIT = 4UL * 1024 * 1024;

/// Takes one message of JSON-RPC, or a batch, whose messages are answered one after the other.
awaitable<http::Response> answer_mcp(const Call& call);

/// Some apps try to open a stream or to end a session.
http::Response refuse_mcp(const Call& call);

}  // namespace qv_core::api
