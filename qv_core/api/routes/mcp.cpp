#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/api/services.hpp"
#include "qv_core/mcp/connect.hpp"
#include "qv_core/mcp/rpc.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/percent.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::api {
namespace {

namespace text = qv_sdk::text;
using text::Json;
using text::JsonArray;
using text::JsonObject;

/// Writes the JSON in the pool, since it may have megabytes.
awaitable<http::Response> as_response(loop::ThreadPool& pool, Json response, unsigned status = 200) {
  co_return http::written_json_response(
      co_await pool.run([response = std::move(response)] { return write_any_json(response, text::SPACED); }), status);
}

awaitable<http::Response> as_error(loop::ThreadPool& pool, int code, std::string_view message) {
  return as_response(pool, mcp::rpc_error(nullptr, code, message), 400);
}

/// Returns `std::nullopt` if the body is too long.
awaitable<std::optional<std::string>> body_of(const http::Request& request) {
  try {
    co_return co_await request.read_body(MCP_BODY_LIMIT);
  } catch (const http::HttpError& refusal) {
    if (refusal.status() != 413) {
      throw;
    }
    co_return std::nullopt;
  }
}

/// Returns `std::nullopt` if the body isn't JSON.
std::optional<Json> read_message(std::string body) {
  try {
    return text::read_json(text::json_in_utf8(std::move(body)));
  } catch (const text::JsonError&) {
    return std::nullopt;
  }
}

/// Returns the name of the AI app: from the bridge's header, otherwise from the app's own greeting, otherwise from its
/// User-Agent.
std::string client_of(const http::Request& request, const Json& message) {
  const std::string encoded(request.headers.find(mcp::CLIENT_HEADER).value_or(""));
  const std::string bridged = text::percent_decode(encoded);
  if (!text::is_blank(bridged)) {
    return std::string(text::trim(bridged));
  }
  if (message["method"] == Json("initialize")) {
    if (std::string name = mcp::client_of(mcp::optional_object(message["params"]).value_or(JsonObject()));
        !name.empty()) {
      return name;
    }
  }
  return std::string(text::truncated(request.headers.find("User-Agent").value_or(""), agent::MAX_CLIENT_LENGTH));
}

awaitable<std::optional<JsonObject>> handle_one(const Call& call, Json message) {
  std::string client = client_of(call.request, message);
  return call.services.agent.protocol.handle(std::move(message), std::move(client));
}

awaitable<JsonArray> handle_batch(const Call& call, JsonArray batch) {
  JsonArray responses;
  responses.reserve(batch.size());
  for (Json& message : batch) {
    co_await loop::yield();  // a batch of a million messages would hold the loop otherwise
    if (auto response = co_await handle_one(call, std::move(message))) {
      responses.emplace_back(*std::move(response));
    }
  }
  co_return responses;
}

}  // namespace

awaitable<http::Response> handle_mcp(const Call& call) {
  loop::ThreadPool& pool = call.services.pool;
  auto body = co_await body_of(call.request);
  if (!body) {
    co_return http::Response{.status = 413};  // with a body, it would look like a response to the message
  }
  auto message = co_await pool.run([body = *std::move(body)]() mutable { return read_message(std::move(body)); });
  if (!message) {
    co_return co_await as_error(pool, mcp::PARSE_ERROR, "not JSON");
  }
  if (!message->is<JsonArray>()) {
    auto response = co_await handle_one(call, *std::move(message));
    co_return response ? co_await as_response(pool, *std::move(response)) : http::Response{.status = 202};
  }
  auto batch = text::or_empty<JsonArray>(*std::move(message));
  if (batch.empty()) {
    co_return co_await as_error(pool, mcp::INVALID_REQUEST, "empty batch");
  }
  JsonArray responses = co_await handle_batch(call, std::move(batch));
  co_return responses.empty() ? http::Response{.status = 202} : co_await as_response(pool, std::move(responses));
}

http::Response refuse_mcp(const Call& /*call*/) { return {.status = 405, .headers = {{"Allow", "POST"}}}; }

}  // namespace qv_core::api
