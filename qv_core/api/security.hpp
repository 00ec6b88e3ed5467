#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "qv_core/http/request.hpp"
#include "qv_core/http/response.hpp"

/// That a request reaches a loopback port is no reason to trust it.
namespace qv_core::api {

inline constexpr std::string_view API_PREFIX = "/api";
inline constexpr std::string_view TOKEN_COOKIE = "qv_access_token";
inline constexpr std::string_view TOKEN_QUERY_PARAM = "token";

/// The answer of the first guard that has one, whatever the method; nothing for a request that may pass.
/// 1. A foreign Origin is a page from elsewhere in the person's browser: 403.
/// 2. The token in the address is swapped for a cookie, since a browser puts no header on its first visit: 303.
/// 3. The API, but for its health, needs the token, since any other program sends no Origin at all: 401. The
///    interface's files need none: they hold nothing of the person's, and must be able to say where the token is.
std::optional<http::Response> guard(const http::Request& request, std::string_view token, std::uint16_t port);

}  // namespace qv_core::api
