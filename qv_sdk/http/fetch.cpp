#include "qv_sdk/http/fetch.hpp"

#include <fmt/core.h>

namespace qv_sdk::http {
namespace {

awaitable<std::string> read_all(Answer answer, std::size_t most) {
  std::string body;
  for (std::string some; !(some = co_await answer.read()).empty();) {
    body += some;
    if (body.size() > most) {
      throw Failure(Trouble::ANSWER, fmt::format("there are more than {} bytes", most));
    }
  }
  co_return body;
}

}  // namespace

awaitable<std::string> fetch(Client& client, Request request, std::size_t most) {
  for (int hops = 0; hops <= MOST_REDIRECTS; ++hops) {
    Answer answer = co_await client.open(request);
    const int status = answer.status();
    const auto location = answer.header("location");
    if (is_redirect(status) && location) {
      request.url = resolve(request.url, *location);
    } else if (status >= 200 && status < 300) {
      co_return co_await read_all(std::move(answer), most);
    } else {
      throw Failure(Trouble::ANSWER, fmt::format("the answer is {}", status));
    }
  }
  throw Failure(Trouble::ANSWER, "there are too many redirects");
}

}  // namespace qv_sdk::http
