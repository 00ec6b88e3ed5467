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

JsonObject refusal(std::string_view code, std::string_view message, std::string_view hint) {
  return {
      {"content",
       JsonArray{JsonObject{{"type", "text"}, {"text", fmt::format("{}: {}\nHint: {}", code, message, hint)}}}},
      {"structuredContent", JsonObject{{"error", JsonObject{{"code", code}, {"message", message}, {"hint", hint}}}}},
      {"isError", true},
  };
}

/// Returns an empty object if there is no cache that can be read.
JsonObject cached(const fs::path& install_dir) {
  try {
    return text::or_empty<JsonObject>(text::read_json(qv_sdk::read_file(install_dir / TOOLS_CACHE), AS_WRITTEN));
  } catch (const std::runtime_error&) {
    return {};
  }
}

/// Returns the method of each request in a message, by the request's id as text.
std::map<std::string, std::string> methods_in(const Json& message) {
  std::map<std::string, std::string> methods;
  for (const Json& request : messages_in(message)) {
    methods.insert_or_assign(repr(request["id"]), to_text(request["method"]));
  }
  return methods;
}

bool is_incomplete(const JsonObject& result) { return is_true(result["_meta"][INCOMPLETE]); }

void take_instructions(JsonObject& cache, const JsonObject& result) {
  if (!is_incomplete(result) || !is_true(cache["instructions"])) {
    cache.set("instructions", text_or_empty(result["instructions"]));
  }
}

/// Keeps the cached tools that an incomplete result lacks: their plug-in may only be slow.
void take_tools(JsonObject& cache, const JsonObject& result) {
  auto tools = text::or_empty<JsonArray>(result["tools"]);
  for (const Json& known : is_incomplete(result) ? text::or_empty<JsonArray>(cache["tools"]) : JsonArray()) {
    if (std::ranges::none_of(tools, [&](const Json& tool) { return tool["name"] == known["name"]; })) {
      tools.push_back(known);
    }
  }
  cache.set("tools", std::move(tools));
}

}  // namespace

JsonObject offline_answer(const fs::path& install_dir, const JsonObject& request) {
  const Json& id = request["id"];
  const std::string method = to_text(request["method"]);
  if (method == "initialize") {
    const std::string known = text_or_empty(cached(install_dir)["instructions"]);
    const std::string instructions = fmt::format("{}\n\n{}", OFFLINE_INSTRUCTIONS, known);
    return rpc_result(id, handshake(given_object(request["params"]).value_or(JsonObject()), text::trim(instructions)));
  }
  if (method == "ping") {
    return rpc_result(id, {});
  }
  if (method == "tools/list") {
    return rpc_result(id, {{"tools", text::or_empty<JsonArray>(cached(install_dir).move_out("tools"))}});
  }
  if (method == "tools/call") {
    return rpc_result(id, refusal("NOT_RUNNING", "Quivane is not running.",
                                  "Ask the person to start Quivane, then call the tool again."));
  }
  return rpc_error(id, METHOD_NOT_FOUND, "method not found: " + method);
}

JsonObject lost_answer(const JsonObject& request) {
  if (request["method"] == Json("tools/call")) {
    return rpc_result(request["id"], refusal(CONNECTION_LOST, LOST_MESSAGE, MAY_HAVE_WORKED));
  }
  return rpc_error(request["id"], INTERNAL_ERROR, LOST_MESSAGE);
}

void remember(const fs::path& install_dir, const Json& message, const Json& answer) {
  std::map<std::string, std::string> methods = methods_in(message);
  std::map<std::string, const JsonObject*> results;  // by method
  for (const Json& each : messages_in(answer)) {
    if (const auto* const result = each["result"].get_if<JsonObject>()) {
      results[methods[repr(each["id"])]] = result;
    }
  }
  const JsonObject* const hello = results["initialize"];
  const JsonObject* const list = results["tools/list"];
  if (hello == nullptr && list == nullptr) {
    return;
  }
  const JsonObject before = cached(install_dir);
  JsonObject cache = before;
  if (hello != nullptr) {
    take_instructions(cache, *hello);
  }
  if (list != nullptr) {
    take_tools(cache, *list);
  }
  if (cache == before) {
    return;
  }
  try {
    qv_sdk::replace_soon(install_dir / TOOLS_CACHE, write_any_json(cache, text::SPACED));
  } catch (const fs::filesystem_error& error) {  // the previous cache still serves
    LOG.debug("{} not written: {}", TOOLS_CACHE, error.what());
  }
}

}  // namespace qv_core::mcp
