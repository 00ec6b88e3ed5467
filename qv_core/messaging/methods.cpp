/*
 * Answers requests to read settings, to write them and to install a catalog entry. `handler_for`
 * binds an address and an owner to `answer`, which refuses unknown methods and leaves the rest to
 * `dispatch`. Writing and installing need a function to do the work and a named owner, and a check
 * that fails throws before that function is called.
 */
#include "qv_core/messaging/methods.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <array>

#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/messages.hpp"
#include "qv_sdk/requests.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_core::messaging {
namespace {

namespace requests = qv_sdk::requests;
namespace text = qv_sdk::text;
using text::Json;
using text::JsonArray;
using text::JsonObject;

// Must name the same methods as `dispatch`: `answer` refuses one that is missing here, even if
// `dispatch` has a branch for it.
constexpr std::array METHODS{requests::SETTINGS_GET, requests::SETTINGS_PUT, requests::CATALOG_INSTALL};

// The message continues a sentence that begins with the method's name.
void require(bool holds, std::string_view method, std::string_view message) {
  if (!holds) {
    throw std::runtime_error(fmt::format("{} {}", method, message));
  }
}

constexpr std::string_view NEEDS_OWNER = "is only for a caller the core can name";

}  // namespace

bool CommonMethods::handles(std::string_view method) { return std::ranges::find(METHODS, method) != METHODS.end(); }

awaitable<Json> CommonMethods::dispatch(std::string method, JsonObject params, std::string address, std::string owner) {
  if (method == requests::SETTINGS_GET) {
    co_return read_settings(params, address);
  }
  if (method == requests::SETTINGS_PUT) {
    co_return co_await write_settings(std::move(params), std::move(owner));
  }
  if (method == requests::CATALOG_INSTALL) {
    co_return co_await install(std::move(params), std::move(owner));
  }
  throw MethodNotFound(method);
}

// Isn't a coroutine itself, so an unknown method throws at the call and not when the result is
// awaited.
awaitable<Json> CommonMethods::answer(std::string method, JsonObject params, std::string address, std::string owner) {
  if (!handles(method)) {
    throw std::runtime_error("unknown rpc method " + text::quote(method));
  }
  return dispatch(std::move(method), std::move(params), std::move(address), std::move(owner));
}

std::function<awaitable<Json>(std::string, JsonObject)> CommonMethods::handler_for(std::string address,
                                                                                   std::string owner) {
  // Copies the address and the owner for each request, so the handler can be called repeatedly. It
  // holds `this`, which must outlive it.
  return [this, address = std::move(address), owner = std::move(owner)](std::string method, JsonObject params) {
    return answer(std::move(method), std::move(params), address, owner);
  };
}

/// A worker may read any owner's settings: it runs with the person's own rights, and could read the database itself.
Json CommonMethods::read_settings(const JsonObject& params, std::string_view address) {
  const Json& keys = params["keys"];
  // The keys may be left out, but a single string in place of a list is refused.
  require(keys.is_null() || keys.is<JsonArray>(), requests::SETTINGS_GET, "needs a list of keys");
  // An owner that is no string counts as none.
  const auto* const owner = params["owner"].get_if<std::string>();
  return settings_.read_for(address, texts_in(keys), owner == nullptr ? "" : *owner);
}

awaitable<Json> CommonMethods::write_settings(JsonObject params, std::string owner) {
  require(write_ != nullptr, requests::SETTINGS_PUT, "has nowhere to write on this core");
  // This owner is the one the caller was bound to. Unlike a read, a write ignores an `owner` among
  // the parameters.
  require(!owner.empty(), requests::SETTINGS_PUT, NEEDS_OWNER);
  require(params["values"].is<JsonObject>(), requests::SETTINGS_PUT, "needs an object of values");
  const settings::Keys changed = co_await write_(std::move(owner), params["values"].as<JsonObject>());
  co_return text::array_of(changed);
}

awaitable<Json> CommonMethods::install(JsonObject params, std::string owner) {
  require(install_ != nullptr, requests::CATALOG_INSTALL, "has nowhere to go on this core");
  require(!owner.empty(), requests::CATALOG_INSTALL, NEEDS_OWNER);
  // Points into `params`, which the coroutine owns, so it is still valid after the wait below.
  const auto* const entry = params["entry"].get_if<std::string>();
  require(entry != nullptr && !entry->empty(), requests::CATALOG_INSTALL, "needs an entry");
  std::string_view plugin_id = owner;
  // Only the view gets shorter. An owner without the prefix is passed on whole.
  text::consume_prefix(plugin_id, qv_sdk::messages::PLUGIN_OWNER);
  // Some callers read no frames while they await this. Once the worker has given up, it may have sent the one that they
  // wait for.
  if (!co_await loop::with_limit(install_(std::string(plugin_id), *entry), loop::sleep(qv_sdk::DEFAULT_RPC_TIMEOUT))) {
    // Reached if the sleep ended before the installation did.
    throw std::runtime_error("it takes longer than the worker waits");
  }
  co_return JsonObject{{"entry", *entry}};
}

}  // namespace qv_core::messaging
