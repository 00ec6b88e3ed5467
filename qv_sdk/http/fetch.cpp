/*
 * Sends a request, goes after redirects and gathers the body at the end of them. `fetch` reads
 * what `get` returns, and `get` checks the status of what `follow` has reached, so a failing
 * status is refused before its body is read. The request itself carries the state from hop to hop,
 * and nothing is kept between calls.
 */
#include "qv_sdk/http/fetch.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk::http {
namespace {

/// For a whole body. Without a limit, a server that sends single bytes could hold up a periodic task for ever.
constexpr std::chrono::seconds BODY_TIMEOUT(600);

/// As browsers do after any redirect but 307 and 308, which ask for the same request again.
void turn_into_get(Request& request) {
  request.body.reset();
  std::erase_if(request.headers, [](const Header& header) { return text::lower(header.name) == "content-type"; });
}

bool is_secure(std::string_view url) { return text::lower(text::before_first(url, ":")) == "https"; }

}  // namespace

awaitable<FinalResponse> follow(Client& client, Request request, Redirects redirects) {
  // The first request is hop 0, so 20 redirects lead to 21 requests at most.
  for (int hops = 0; hops <= MAX_REDIRECTS; ++hops) {
    Response response = co_await client.open(request);
    const auto location = response.header("location");
    // A redirect status without a location counts as final; `require_success` then refuses it.
    if (!is_redirect(response.status()) || !location) {
      co_return FinalResponse{std::move(response), std::move(request.url)};
    }
    // The location may be relative, so it is resolved against the address that sent it, not the
    // first one.
    std::string next = resolve(request.url, *location);
    if (redirects == Redirects::STAY_SECURE && is_secure(request.url) && !is_secure(next)) {
      throw RequestError(ErrorKind::RESPONSE, "it leads from https to http");
    }
    if (request.body && response.status() < 307) {
      turn_into_get(request);
    }
    request.url = std::move(next);
  }
  throw RequestError(ErrorKind::RESPONSE, "there are too many redirects");
}

awaitable<std::string> read_all(Response response, std::size_t max_size) {
  std::string body;
  // The limit comes first, so a huge declared length can't reserve more than `max_size`.
  body.reserve(
      std::min(max_size, static_cast<std::size_t>(response.length().value_or(0))));  // growing copies it each time
  // One deadline for all pieces, checked only when a piece has come.
  const loop::Deadline deadline = loop::after(BODY_TIMEOUT);
  for (std::string some; !(some = co_await response.read()).empty();) {
    body += some;
    // A body of exactly `max_size` bytes still passes.
    if (body.size() > max_size) {
      throw RequestError(ErrorKind::RESPONSE, fmt::format("there are more than {} bytes", max_size));
    }
    if (loop::now() > deadline) {
      throw RequestError(ErrorKind::TIMEOUT, fmt::format("it hasn't all come within {} s", BODY_TIMEOUT.count()));
    }
  }
  co_return body;
}

Response require_success(Response response) {
  if (const int status = response.status(); status < 200 || status >= 300) {
    throw RequestError(ErrorKind::RESPONSE, fmt::format("the answer is {}", status));
  }
  return response;
}

awaitable<Response> get(Client& client, Request request) {
  co_return require_success((co_await follow(client, std::move(request))).response);
}

awaitable<std::string> fetch(Client& client, Request request, std::size_t max_size) {
  co_return co_await read_all(co_await get(client, std::move(request)), max_size);
}

}  // namespace qv_sdk::http
