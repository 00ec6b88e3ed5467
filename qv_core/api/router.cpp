#include "qv_core/api/router.hpp"

#include <algorithm>

#include "qv_core/api/security.hpp"
#include "qv_core/api/services.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_core::api {

namespace text = qv_sdk::text;

namespace {

/// JSON of up to about this many bytes is read and written on the loop: that takes too little time to be worth a switch
/// of threads.
constexpr std::size_t MAX_JSON_ON_LOOP = 64UL * 1024;

/// Reads the body, and parses a long one in the pool: it may hold the keys of a hundred thousand files.
awaitable<text::Json> body_of(const Call& call) {
  std::string body = co_await call.request.read_body(BODY_LIMIT);
  if (body.size() < MAX_JSON_ON_LOOP) {
    co_return read_body(body);
  }
  co_return co_await call.services.pool.run([body = std::move(body)] { return read_body(body); });
}

/// Subtracts the minimum length of the value's text from `room`. Returns false as soon as there isn't enough, so a long
/// value costs no more than a short one.
bool fits(const text::Json& value, std::size_t& room) {
  const auto spend = [&](std::size_t bytes) {
    const bool is_enough = bytes <= room;
    room -= is_enough ? bytes : room;
    return is_enough;
  };
  if (const auto* const written = value.get_if<std::string>()) {
    return spend(written->size() + 2);
  }
  if (const auto* const elements = value.get_if<text::JsonArray>()) {
    return spend(2) && std::ranges::all_of(*elements, [&](const text::Json& each) { return fits(each, room); });
  }
  if (const auto* const members = value.get_if<text::JsonObject>()) {
    return spend(2) && std::ranges::all_of(*members, [&](const text::JsonMember& each) {
             return spend(each.name.size() + 3) && fits(each.value, room);
           });
  }
  return spend(1);
}

awaitable<http::Response> write_response(const Call& call, text::Json value, unsigned status) {
  if (std::size_t room = MAX_JSON_ON_LOOP; fits(value, room)) {
    co_return http::json_response(value, status);
  }
  co_return co_await call.services.pool.run(
      [value = std::move(value), status] { return http::json_response(value, status); });
}

}  // namespace

std::optional<RequestParameters> Route::match(const http::Request& request, std::string_view path) const {
  const bool is_head = request.method == "HEAD" && method_ == "GET";  // the server leaves out the body
  if (request.method != method_ && !is_head) {
    return std::nullopt;
  }
  RequestParameters raw{request.target, {}, {}};
  for (std::string_view pattern = path_; text::consume_prefix(path, text::consume_until(pattern, "{"));) {
    if (pattern.empty()) {
      return path.empty() ? std::optional(std::move(raw)) : std::nullopt;
    }
    const std::string_view segment = text::before_first(path, "/");
    if (segment.empty()) {
      break;
    }
    path.remove_prefix(segment.size());
    raw.segments.emplace_back(text::consume_until(pattern, "}"), segment);
  }
  return std::nullopt;
}

awaitable<http::Response> Route::handle(const Call& call, RequestParameters raw) const {
  try {
    if (takes_body_) {
      raw.body = co_await body_of(call);
    }
    std::optional<HandlerResult> result;
    if (cancels_on_disconnect_) {
      result = co_await loop::with_limit(run_(call, raw), call.request.until_abandoned());
    } else {
      result = co_await run_(call, raw);
    }
    if (!result) {
      throw http::HttpError(503, "given up: the client has left, or the core is stopping");
    }
    if (auto* const response = std::get_if<http::Response>(&*result)) {
      co_return std::move(*response);
    }
    co_return co_await write_response(call, std::get<text::Json>(*std::move(result)), status_);
  } catch (...) {
    throw_as_http(std::current_exception());
  }
}

std::optional<awaitable<http::Response>> Router::dispatch(const Call& call) const {
  if (std::string_view path = call.request.target.path(); text::consume_prefix(path, API_PREFIX)) {
    for (const Route& route : routes_) {
      if (auto raw = route.match(call.request, path)) {
        return route.handle(call, *std::move(raw));
      }
    }
  }
  return std::nullopt;
}

}  // namespace qv_core::api
