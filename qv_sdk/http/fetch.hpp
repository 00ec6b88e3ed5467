#pragma once

#include <cstddef>
#include <string>

#include "qv_sdk/http/client.hpp"

/// Requests that follow redirects. Their headers are sent to every address on the way, so none may hold a login.
namespace qv_sdk::http {

inline constexpr int MAX_REDIRECTS = 20;

struct FinalResponse {
  Response response;
  std::string url;  ///< the address that has sent it, after any redirects
};

enum class Redirects {
  ANYWHERE,
  STAY_SECURE,  ///< never from https to http, for a response that only the certificate vouches for
};

/// Returns the first response that is no redirect, whatever its status. The body is sent again after a 307 or 308;
/// after any other redirect, the next request is a GET. Throws RequestError as the client does, and with
/// ErrorKind::RESPONSE for too many redirects or one that isn't allowed.
awaitable<FinalResponse> follow(Client& client, Request request, Redirects redirects = Redirects::ANYWHERE);

/// Returns the rest of a body. Throws RequestError as the response does, with ErrorKind::RESPONSE for more than
/// `max_size` bytes, and with ErrorKind::TIMEOUT for one that hasn't ended after ten minutes.
awaitable<std::string> read_all(Response response, std::size_t max_size);

/// Returns the same response. Throws RequestError with ErrorKind::RESPONSE if its status isn't a success.
Response require_success(Response response);

/// Returns the response at the end of any redirects. Throws RequestError as `follow` and `require_success` do.
awaitable<Response> get(Client& client, Request request);

/// Returns the whole body of such a response. Throws RequestError as `get` and `read_all` do.
awaitable<std::string> fetch(Client& client, Request request, std::size_t max_size);

}  // namespace qv_sdk::http
