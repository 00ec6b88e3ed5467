#pragma once

#include <functional>
#include <optional>
#include <string>

#include "qv_core/mcp/outcome.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/text/json.hpp"
#include "qv_sdk/tools/declaration.hpp"

namespace qv_core::mcp {

/// Returns a tool in the form that `tools/list` has.
qv_sdk::text::JsonObject wire_tool(const qv_sdk::tools::ToolDeclaration& tool);

/// Returns the result of `tools/call`. The text comes first, since some AI apps read nothing else.
qv_sdk::text::JsonObject wire_result(CallOutcome outcome);

/// Handles the MCP requests of AI agents, whatever carries the messages. It keeps no state between two of them, so
/// every request may be an app's first. A tool that refuses or fails gives a result that says so, not a JSON-RPC error.
class McpProtocol {
 public:
  struct Services {
    std::function<awaitable<qv_sdk::text::JsonArray>()> list_tools;
    std::function<awaitable<CallOutcome>(std::string name, qv_sdk::text::JsonObject arguments, std::string client)>
        call_tool;
    std::function<awaitable<std::string>()> instructions;
    std::function<bool()> is_complete;  ///< whether the tools or instructions just returned lack nothing
    std::function<void()> on_hello;     ///< called when an AI app sends `initialize`
  };

  explicit McpProtocol(Services services) : services_(std::move(services)) {}

  /// Returns the response to one message, or `std::nullopt` for a notification. `client` names the AI app. Throws only
  /// if cancelled.
  awaitable<std::optional<qv_sdk::text::JsonObject>> handle(qv_sdk::text::Json message, std::string client) const;

 private:
  awaitable<qv_sdk::text::JsonObject> dispatch(std::string method, qv_sdk::text::JsonObject params,
                                               std::string client) const;
  qv_sdk::text::JsonObject mark_if_incomplete(qv_sdk::text::JsonObject result) const;

  const Services services_;
};

}  // namespace qv_core::mcp
