/*
 * Turns one parsed JSON-RPC message into its response. `handle` checks the envelope and takes out
 * the id, `dispatch` runs the method through the injected services, and the `wire_` functions give
 * tools and outcomes their MCP form. Refusals travel as RpcError, which `handle` turns into an
 * error response; other exceptions are logged and answered without their text.
 */
#include "qv_core/mcp/protocol.hpp"

#include <stdexcept>

#include "qv_core/mcp/rpc.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::mcp {
namespace {

namespace text = qv_sdk::text;
using text::Json;
using text::JsonArray;
using text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.mcp.protocol");

/// Thrown for an invalid request, and turned into a JSON-RPC error.
class RpcError : public std::runtime_error {
 public:
  RpcError(int code, const std::string& message) : std::runtime_error(message), code(code) {}

  const int code;
};

}  // namespace

// MCP takes a missing destructiveHint or openWorldHint as true, so all four hints are written,
// whatever their values.
JsonObject wire_tool(const qv_sdk::tools::ToolDeclaration& tool) {
  return {
      {"name", tool.name},
      {"description", tool.description},
      {"inputSchema", tool.input_schema},
      {"annotations", JsonObject{{"readOnlyHint", tool.hints.read_only},
                                 {"destructiveHint", tool.hints.destructive},
                                 {"idempotentHint", tool.hints.idempotent},
                                 {"openWorldHint", tool.hints.open_world}}},
  };
}

JsonObject wire_result(CallOutcome outcome) {
  JsonArray content;
  // An outcome with two image objects gives three items: the text at index 0, then the images. The
  // text item is there even if the text is empty.
  content.emplace_back(JsonObject{{"type", "text"}, {"text", std::move(outcome.text)}});
  for (JsonObject& image : text::objects_in(std::move(outcome.images))) {
    content.emplace_back(
        JsonObject{{"type", "image"}, {"data", image.move_out("data")}, {"mimeType", image.move_out("mime")}});
  }
  return {{"content", std::move(content)},
          {"structuredContent", std::move(outcome.structured)},
          {"isError", outcome.is_error}};
}

awaitable<std::optional<JsonObject>> McpProtocol::handle(Json message, std::string client) const {
  auto* const request = message.get_if<JsonObject>();
  // A batch fails here too, since an array is no object: the caller has to split it first. The
  // error's id is null even if the message has one.
  if (request == nullptr || (*request)["jsonrpc"] != Json("2.0")) {
    co_return rpc_error(nullptr, INVALID_REQUEST, "not a JSON-RPC 2.0 message");
  }
  if (!request->contains("id")) {
    co_return std::nullopt;  // a notification is ignored, whatever it asks for
  }
  // Taken out before the `try`, so that each handler below can still answer under the request's
  // id.
  const Json id = request->move_out("id");
  const Json method = request->move_out("method");
  try {
    if (!method.is<std::string>()) {
      throw RpcError(INVALID_REQUEST, "a request needs a method");
    }
    auto params = optional_object(request->move_out("params"));
    if (!params) {
      throw RpcError(INVALID_PARAMS, "params must be an object");
    }
    co_return rpc_result(id, co_await dispatch(method.as<std::string>(), *std::move(params), std::move(client)));
  } catch (const RpcError& error) {
    co_return rpc_error(id, error.code, error.what());
  } catch (const std::exception&) {
    // A cancellation has to leave here, or it would be logged and answered as a failure.
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).error("MCP {} failed", to_text(method));
    co_return rpc_error(id, INTERNAL_ERROR, "Internal error; the details are in Quivane's log.");
  }
}

awaitable<JsonObject> McpProtocol::dispatch(std::string method, JsonObject params, std::string client) const {
  if (method == "initialize") {
    // Comes before the wait for the instructions, so the greeting is reported even if they are
    // slow or fail.
    services_.on_hello();
    co_return mark_if_incomplete(handshake(params, co_await services_.instructions()));
  }
  if (method == "ping") {
    co_return JsonObject();
  }
  if (method == "tools/list") {
    co_return mark_if_incomplete({{"tools", co_await services_.list_tools()}});
  }
  if (method != "tools/call") {  // also `server/discover`, with which newer apps ask whether they need the handshake
    throw RpcError(METHOD_NOT_FOUND, "method not found: " + method);
  }
  // A name of another type counts as missing: 5 becomes "" and is refused below.
  const std::string name = params["name"].is<std::string>() ? params["name"].as<std::string>() : "";
  if (name.empty()) {
    throw RpcError(INVALID_PARAMS, "tools/call needs the tool's name");
  }
  auto arguments = optional_object(params.move_out("arguments"));
  if (!arguments) {
    throw RpcError(INVALID_PARAMS, "arguments must be an object");
  }
  co_return wire_result(co_await services_.call_tool(name, *std::move(arguments), std::move(client)));
}

/// Marks an incomplete result, so that the bridge forgets no tools because of it.
JsonObject McpProtocol::mark_if_incomplete(JsonObject result) const {
  // Asked only now, when the awaited list or instructions are already in `result`, because the
  // answer refers to what was just returned.
  if (!services_.is_complete()) {
    result.set("_meta", JsonObject{{INCOMPLETE, true}});
  }
  return result;
}

}  // namespace qv_core::mcp
