/*
 * Answers JSON-RPC requests in the core's place, and keeps the cache that some of these answers
 * come from. `remember` picks the results of "initialize" and "tools/list" out of a core's
 * response and merges them into the cache file; `offline_response` later reads that file again. A
 * request that did reach a core goes to `connection_lost_response` instead, because the agent must
 * then be told that the call may have worked.
 */
#include "qv_core/mcp/offline.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <map>

#include "qv_core/mcp/outcome.hpp"
#include "qv_core/mcp/rpc.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::mcp {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using text::Json;
using text::JsonArray;
using text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.mcp.offline");

constexpr std::string_view OFFLINE_INSTRUCTIONS =
    "Quivane is not running right now. Ask the person to start it; the tools answer as soon as it is up.";
constexpr std::string_view LOST_MESSAGE = "The connection to Quivane broke during the call.";

// A failed tool call is a normal result with `isError`, not a JSON-RPC error, since MCP means such
// results for the model to read. Code, message and hint appear both as text and as structured
// content.
JsonObject tool_error_result(std::string_view code, std::string_view message, std::string_view hint) {
  return {
      {"content",
       JsonArray{JsonObject{{"type", "text"}, {"text", fmt::format("{}: {}\nHint: {}", code, message, hint)}}}},
      {"structuredContent", JsonObject{{"error", JsonObject{{"code", code}, {"message", message}, {"hint", hint}}}}},
      {"isError", true},
  };
}

/// Returns an empty object if there is no cache that can be read.
JsonObject read_cache(const fs::path& install_dir) {
  try {
    // Valid JSON that is no object counts as an empty cache too. AS_WRITTEN matters because
    // `remember` writes back what is read here, and numbers in the tools' schemas should keep
    // their digits.
    return text::or_empty<JsonObject>(text::read_json(qv_sdk::read_file(install_dir / TOOLS_CACHE), AS_WRITTEN));
  } catch (const std::runtime_error&) {
    return {};
  }
}

/// Returns the method of each request in a message, by the request's id as text.
std::map<std::string, std::string> methods_by_id(const Json& message) {
  // A JSON-RPC response carries the id of its request but not the method, so this map is what
  // tells the results apart. If an id occurs twice, the later request wins.
  std::map<std::string, std::string> methods;
  for (const Json& request : messages_in(message)) {
    methods.insert_or_assign(repr(request["id"]), to_text(request["method"]));
  }
  return methods;
}

bool is_incomplete(const JsonObject& result) { return is_true(result["_meta"][INCOMPLETE]); }

// A complete result replaces the cached instructions, even with an empty text. An incomplete one
// does so only while none are cached.
void update_instructions(JsonObject& cache, const JsonObject& result) {
  if (!is_incomplete(result) || !is_true(cache["instructions"])) {
    cache.set("instructions", text_or_empty(result["instructions"]));
  }
}

/// Keeps the cached tools that an incomplete result lacks: their plug-in may only be slow.
void merge_tools(JsonObject& cache, const JsonObject& result) {
  // The result's tools come first and win over cached ones of the same name. With a and b cached,
  // an incomplete result with b and c gives b, c, a, with b as just sent; a complete one gives b,
  // c, so that a removed tool disappears.
  auto tools = text::or_empty<JsonArray>(result["tools"]);
  for (const Json& cached_tool : is_incomplete(result) ? text::or_empty<JsonArray>(cache["tools"]) : JsonArray()) {
    if (std::ranges::none_of(tools, [&](const Json& tool) { return tool["name"] == cached_tool["name"]; })) {
      tools.push_back(cached_tool);
    }
  }
  cache.set("tools", std::move(tools));
}

}  // namespace

JsonObject offline_response(const fs::path& install_dir, const JsonObject& request) {
  const Json& id = request["id"];
  const std::string method = to_text(request["method"]);
  if (method == "initialize") {
    const std::string cached_instructions = text_or_empty(read_cache(install_dir)["instructions"]);
    // The notice goes first, where it survives if an app cuts the end. Without cached instructions
    // the text would end in two line breaks, which the trim below removes.
    const std::string instructions = fmt::format("{}\n\n{}", OFFLINE_INSTRUCTIONS, cached_instructions);
    return rpc_result(id,
                      handshake(optional_object(request["params"]).value_or(JsonObject()), text::trim(instructions)));
  }
  if (method == "ping") {
    return rpc_result(id, {});
  }
  if (method == "tools/list") {
    return rpc_result(id, {{"tools", text::or_empty<JsonArray>(read_cache(install_dir).move_out("tools"))}});
  }
  // The tool's name isn't looked up: whatever is called, the answer is the same, and nothing has
  // been carried out.
  if (method == "tools/call") {
    return rpc_result(id, tool_error_result("NOT_RUNNING", "Quivane is not running.",
                                            "Ask the person to start Quivane, then call the tool again."));
  }
  return rpc_error(id, METHOD_NOT_FOUND, "method not found: " + method);
}

JsonObject connection_lost_response(const JsonObject& request) {
  if (request["method"] == Json("tools/call")) {
    return rpc_result(request["id"], tool_error_result(CONNECTION_LOST, LOST_MESSAGE, MAY_HAVE_WORKED));
  }
  return rpc_error(request["id"], INTERNAL_ERROR, LOST_MESSAGE);
}

void remember(const fs::path& install_dir, const Json& message, const Json& response) {
  std::map<std::string, std::string> methods = methods_by_id(message);
  // The pointers are used after the loop, so `messages_in` has to yield the elements of `response`
  // itself and not copies. Errors have no result object and are skipped; an unknown id ends up
  // under an empty method, which nobody asks for.
  std::map<std::string, const JsonObject*> results;  // by method
  for (const Json& message_response : messages_in(response)) {
    if (const auto* const result = message_response["result"].get_if<JsonObject>()) {
      results[methods[repr(message_response["id"])]] = result;
    }
  }
  const JsonObject* const initialize_result = results["initialize"];
  const JsonObject* const tools_result = results["tools/list"];
  if (initialize_result == nullptr && tools_result == nullptr) {
    return;
  }
  const JsonObject old_cache = read_cache(install_dir);
  JsonObject cache = old_cache;
  if (initialize_result != nullptr) {
    update_instructions(cache, *initialize_result);
  }
  if (tools_result != nullptr) {
    merge_tools(cache, *tools_result);
  }
  // Apps may list the tools often, so an unchanged cache isn't written again.
  if (cache == old_cache) {
    return;
  }
  try {
    // Losing this file does little harm: `read_cache` treats an unreadable one as empty, and a
    // core's next results fill it again.
    qv_sdk::replace_without_flush(install_dir / TOOLS_CACHE, write_any_json(cache, text::SPACED));
  } catch (const fs::filesystem_error& error) {  // the previous cache still serves
    LOG.debug("{} not written: {}", TOOLS_CACHE, error.what());
  }
}

}  // namespace qv_core::mcp
