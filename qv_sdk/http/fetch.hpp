#pragma once

#include <cstddef>
#include <string>

#include "qv_sdk/http/client.hpp"

/// Requests that follow redirects. Their headers are sent to every address on the way, so none may hold a login.
namespace qv_sdk::http {

inline constexpr int MAX_REDIRECTS = 20;

struct FinalResponse {
  Response response;
  std::string url;  ///< the address that has answered in the end
};

enum class Redirects {
  ANYWHERE,
  STAY_SECURE,  ///< never from https to http, for an answer that only the certificate vouches for
};

/// Returns the first answer that is no redirect, whatever its status. The body is sent again after a 307 or 308; after
/// any other redirect, the next request is a GET. Throws Failure as the client does, and with Trouble::ANSWER for too
/// many redirects or one that isn't allowed.
awaitable<FinalResponse> follow(Client& client, Request request, Redirects redirects = Redirects::ANYWHERE);

/// Returns the rest of a body. Throws Failure as the answer does, with Trouble::ANSWER for more than `most` bytes, and
/// with Trouble::TIMEOUT for one that hasn't ended after ten minutes.
awaitable<std::string> read_all(Response answer, std::size_t most);

/// Returns the same answer. Throws Failure with Trouble::ANSWER if its status isn't a success.
Response require_success(Response answer);

/// Returns the answer at the end of any redirects. Throws Failure as `follow` and `require_success` do.
awaitable<Response> get(Client& client, Request request);

/// Returns the whole body of such an answer. Throws Failure as `get` and `read_all` do.
awaitable<std::string> fetch(Client& client, Request request, std::size_t most);

}  // namespace qv_sdk::http
