#pragma once

#include <cstddef>
#include <string>

#include "qv_sdk/http/client.hpp"

namespace qv_sdk::http {

inline constexpr int MOST_REDIRECTS = 20;

/// The whole body of a small answer, after any redirects. The headers go along with these, so none may hold a login.
///
/// Throws Failure as the client does, and with ANSWER for another status than a success and for more than `most` bytes.
awaitable<std::string> fetch(Client& client, Request request, std::size_t most);

}  // namespace qv_sdk::http
