#include "qv_core/mcp/shim.hpp"

#include <fmt/core.h>

#include <istream>
#include <ostream>

#include "qv_core/agent/state.hpp"
#include "qv_core/http/post.hpp"
#include "qv_core/mcp/connect.hpp"
#include "qv_core/mcp/listen.hpp"
#include "qv_core/mcp/offline.hpp"
#include "qv_core/mcp/rpc.hpp"
#include "qv_core/platform/process.hpp"
#include "qv_core/token.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/percent.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::mcp {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using text::Json;
using text::JsonArray;
using text::JsonObject;

/// Longest silence during a call. A call may take longer if the core sends something meanwhile.
constexpr RealSeconds CALL_TIMEOUT{300.0};

constexpr std::string_view WHITE_SPACE = " \t\r\n\v\f";

/// Thrown if nothing was delivered: there is no core, or it isn't this installation's.
class NotDelivered {};

/// Returns what `respond` returns for each request in the message, and `std::nullopt` if it has none. The response to a
/// batch is a batch.
template <class Respond>
std::optional<Json> respond_to_each(const Json& message, Respond respond) {
  JsonArray responses;
  for (const Json& each : messages_in(message)) {
    if (const auto* const request = each.get_if<JsonObject>(); request != nullptr && request->contains("id")) {
      responses.emplace_back(respond(*request));
    }
  }
  if (responses.empty()) {
    return std::nullopt;
  }
  return message.is<JsonArray>() ? Json(std::move(responses)) : std::move(responses.front());
}

std::optional<Json> error_for_each(const Json& message, const std::string& error) {
  return respond_to_each(message,
                         [&](const JsonObject& request) { return rpc_error(request["id"], INTERNAL_ERROR, error); });
}

/// Encodes a client's name so that a header can carry it, and a person can still read it in a log.
std::string encode_client_name(std::string_view client) {
  std::string value;
  for (const char& byte : client) {
    const bool is_plain = text::contains(" ()+,/:;@", {&byte, 1});
    value += is_plain ? std::string(1, byte) : text::percent_encode({&byte, 1});
  }
  return value;
}

/// Returns `std::nullopt` if the response isn't in JSON-RPC, as when the HTTP server has refused the request. Passed
/// on, such a response would leave the app waiting.
std::optional<Json> read_json_rpc(const http::PostResponse& response) {
  try {
    Json json = text::read_json(response.body, AS_WRITTEN);
    return response.status < 400 || json["jsonrpc"] == Json("2.0") ? std::optional(std::move(json)) : std::nullopt;
  } catch (const text::JsonError&) {
    return std::nullopt;
  }
}

struct CoreAddress {
  std::uint16_t port;
  std::string token;
};

/// Returns how to reach the installation's core, or `std::nullopt` if none runs. Its process must be this person's,
/// since it gets the token.
std::optional<CoreAddress> find_core(const fs::path& install_dir) {
  try {
    const listen::Listening core = listen::read(install_dir);
    const std::string token = qv_sdk::read_file(token_path(install_dir));
    const auto port = static_cast<std::uint16_t>(core.port);
    const bool is_ours = port == core.port && platform::is_own_process(core.pid);
    return is_ours ? std::optional(CoreAddress{port, std::string(text::trim(token))}) : std::nullopt;
  } catch (const std::runtime_error&) {  // a file is missing or invalid
    return std::nullopt;
  }
}

}  // namespace

std::optional<Json> Shim::forward(const Json& message) {
  for (const Json& each : messages_in(message)) {
    if (each["method"] == Json("initialize")) {
      const auto params = optional_object(each["params"]);
      if (!params) {
        throw std::runtime_error("the params of initialize are no object");
      }
      if (std::string name = client_of(*params); !name.empty()) {
        client_ = text::truncated(name, agent::MAX_CLIENT_LENGTH);
      }
    }
  }
  try {
    std::optional<Json> response = post(message);
    remember(install_dir_, message, response.value_or(Json()));
    return response;
  } catch (const NotDelivered&) {
    return respond_to_each(message, [&](const JsonObject& request) { return offline_response(install_dir_, request); });
  } catch (const http::ConnectionLost&) {
    return respond_to_each(message, connection_lost_response);
  }
}

std::optional<Json> Shim::post(const Json& message) const {
  const auto core = find_core(install_dir_);
  if (!core) {
    throw NotDelivered();
  }
  const http::Headers headers{{"Authorization", "Bearer " + core->token},
                              {"Content-Type", "application/json"},
                              {"Accept", "application/json"},
                              {std::string(CLIENT_HEADER), encode_client_name(client_)}};
  http::PostResponse response{};
  try {
    response = http::post(core->port, "/api/mcp", headers, write_any_json(message, text::SPACED), CALL_TIMEOUT);
  } catch (const http::NotConnected&) {
    throw NotDelivered();
  }
  if (response.status == 401 || response.status == 403) {
    throw NotDelivered();  // some other server, which doesn't know our token
  }
  if (response.status == 202) {
    return std::nullopt;
  }
  if (response.body.empty()) {
    return error_for_each(message, response.status == 413
                                       ? "the request is larger than Quivane takes"
                                       : fmt::format("the core answered {} with nothing", response.status));
  }
  const auto json = read_json_rpc(response);
  if (!json) {
    return error_for_each(message, fmt::format("the core answered {}", response.status));
  }
  return json->is_null() ? std::nullopt : json;
}

void serve_ai_app(const fs::path& install_dir, std::istream& messages, std::ostream& responses) {
  Shim shim(install_dir);
  const auto respond_to = [&](std::string_view line) -> std::optional<Json> {
    Json message;
    try {
      message = text::read_json(line, AS_WRITTEN);
    } catch (const text::JsonError&) {
      return rpc_error(nullptr, PARSE_ERROR, "not JSON");
    }
    try {
      return shim.forward(message);
    } catch (const std::exception& error) {
      return error_for_each(message, fmt::format("the shim failed: {}", error.what()));
    }
  };
  for (std::string line; std::getline(messages, line);) {
    std::string_view message = text::trim_end(line, WHITE_SPACE);
    message.remove_prefix(std::min(message.find_first_not_of(WHITE_SPACE), message.size()));
    if (const auto response = message.empty() ? std::nullopt : respond_to(message)) {
      responses << write_any_json(*response, text::SPACED) << '\n' << std::flush;
    }
    if (!responses) {
      throw std::runtime_error("the AI app can't be written to");
    }
  }
  if (messages.bad()) {
    throw std::runtime_error("the AI app can't be read from");
  }
}

}  // namespace qv_core::mcp
