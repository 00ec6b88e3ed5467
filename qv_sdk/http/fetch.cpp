#include "qv_sdk/http/fetch.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk::http {
namespace {

/// For a whole body. Without a limit, a server that sends single bytes could hold up a periodic task for ever.
constexpr std::chrono::seconds PATIENCE(600);

/// As browsers do after any redirect but 307 and 308, which ask for the same request again.
void turn_into_get(Request& request) {
  request.body.reset();
  std::erase_if(request.headers, [](const Header& header) { return text::lower(header.name) == "content-type"; });
}

bool is_secure(std::string_view url) { return text::lower(text::before_first(url, ":")) == "https"; }

}  // namespace

awaitable<FinalResponse> follow(Client& client, Request request, Redirects redirects) {
  for (int hops = 0; hops <= MAX_REDIRECTS; ++hops) {
    Response answer = co_await client.open(request);
    const auto location = answer.header("location");
    if (!is_redirect(answer.status()) || !location) {
      co_return FinalResponse{std::move(answer), std::move(request.url)};
    }
    std::string next = resolve(request.url, *location);
    if (redirects == Redirects::STAY_SECURE && is_secure(request.url) && !is_secure(next)) {
      throw RequestError(ErrorKind::RESPONSE, "it leads from https to http");
    }
    if (request.body && answer.status() < 307) {
      turn_into_get(request);
    }
    request.url = std::move(next);
  }
  throw RequestError(ErrorKind::RESPONSE, "there are too many redirects");
}

awaitable<std::string> read_all(Response answer, std::size_t most) {
  std::string body;
  body.reserve(std::min(most, static_cast<std::size_t>(answer.length().value_or(0))));  // growing copies it each time
  const loop::Deadline latest = loop::after(PATIENCE);
  for (std::string some; !(some = co_await answer.read()).empty();) {
    body += some;
    if (body.size() > most) {
      throw RequestError(ErrorKind::RESPONSE, fmt::format("there are more than {} bytes", most));
    }
    if (loop::now() > latest) {
      throw RequestError(ErrorKind::TIMEOUT, fmt::format("it hasn't all come within {} s", PATIENCE.count()));
    }
  }
  co_return body;
}

Response require_success(Response answer) {
  if (const int status = answer.status(); status < 200 || status >= 300) {
    throw RequestError(ErrorKind::RESPONSE, fmt::format("the answer is {}", status));
  }
  return answer;
}

awaitable<Response> get(Client& client, Request request) {
  co_return require_success((co_await follow(client, std::move(request))).response);
}

awaitable<std::string> fetch(Client& client, Request request, std::size_t most) {
  co_return co_await read_all(co_await get(client, std::move(request)), most);
}

}  // namespace qv_sdk::http
