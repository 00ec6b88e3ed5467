#pragma once

#include <functional>
#include <optional>
#include <string>

#include "qv_core/mcp/outcome.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/text/json.hpp"
#include "qv_sdk/tools/declaration.hpp"

namespace qv_core::mcp {

/// A tool as `tools/list` has it.
qv_sdk::text::JsonObject wire_tool(const qv_sdk::tools::ToolDeclaration& tool);

/// The result of `tools/call`. The text goes first, since some AI apps read nothing else.
qv_sdk::text::JsonObject wire_result(CallOutcome outcome);

/// Answers AI agents in MCP, whatever carries the messages. Nothing is kept between two of them, so every request may
/// be an app's first. A tool that refuses or fails is no error here, but a result that says so.
class McpProtocol {
 public:
  struct Providers {
    std::function<awaitable<qv_sdk::text::JsonArray>()> list_tools;
    std::function<awaitable<CallOutcome>(std::string name, qv_sdk::text::JsonObject arguments, std::string client)>
        call_tool;
    std::function<awaitable<std::string>()> instructions;
    std::function<void()> on_hello;  ///< an AI app has begun to talk
  };

  explicit McpProtocol(Providers providers) : core_(std::move(providers)) {}

  /// The answer to one message, or nothing for a notification. `client` names the AI app. Fails only if cancelled.
  awaitable<std::optional<qv_sdk::text::JsonObject>> handle(qv_sdk::text::Json message, std::string client) const;

 private:
  awaitable<qv_sdk::text::JsonObject> answer(std::string method, qv_sdk::text::JsonObject params,
                                             std::string client) const;

  const Providers core_;
};

}  // namespace qv_core::mcp
