#include "qv_core/api/router.hpp"

#include "qv_core/api/refusals.hpp"
#include "qv_core/api/security.hpp"
#include "qv_core/api/services.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_core::api {

namespace text = qv_sdk::text;

namespace {

/// A long one may hold the keys of a hundred thousand files, and is nothing for the loop.
awaitable<text::Json> body_of(const Call& call) {
  constexpr std::size_t LONG = 64UL * 1024;
  std::string body = co_await call.request.read_body(BODY_LIMIT);
  if (body.size() < LONG) {
    co_return read_body(body);
  }
  co_return co_await call.services.pool.run([body = std::move(body)] { return read_body(body); });
}

}  // namespace

std::optional<Given> Route::match(const http::Request& request, std::string_view path) const {
  const bool is_head = request.method == "HEAD" && method_ == "GET";  // the server leaves out the body
  if (request.method != method_ && !is_head) {
    return std::nullopt;
  }
  Given given{request.target, {}, {}};
  for (std::string_view pattern = path_; text::take(path, text::cut_off(pattern, "{"));) {
    if (pattern.empty()) {
      return path.empty() ? std::optional(std::move(given)) : std::nullopt;
    }
    const std::string_view segment = text::before_first(path, "/");
    if (segment.empty()) {
      break;
    }
    path.remove_prefix(segment.size());
    given.segments.emplace_back(text::cut_off(pattern, "}"), segment);
  }
  return std::nullopt;
}

awaitable<http::Response> Route::answer(const Call& call, Given given) const {
  try {
    if (takes_body_) {
      given.body = co_await body_of(call);
    }
    if (!is_only_while_wanted_) {
      co_return co_await run_(call, given, status_);
    }
    auto answer = co_await loop::with_limit(run_(call, given, status_), call.request.until_unwanted());
    co_return answer ? *std::move(answer)
                     : http::HttpError(503, "given up: the client has left, or the core is stopping").response();
  } catch (...) {
    throw_as_http(std::current_exception());
  }
}

std::optional<awaitable<http::Response>> Router::take(const Call& call) const {
  if (std::string_view path = call.request.target.path(); text::take(path, API_PREFIX)) {
    for (const Route& route : routes_) {
      if (auto given = route.match(call.request, path)) {
        return route.answer(call, *std::move(given));
      }
    }
  }
  return std::nullopt;
}

}  // namespace qv_core::api
