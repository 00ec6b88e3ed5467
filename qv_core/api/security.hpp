#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "qv_core/http/request.hpp"
#include "qv_core/http/response.hpp"

/// Guards the port. Loopback alone is no protection: web pages in the person's browser and other accounts of the
/// machine reach it too.
namespace qv_core::api {

inline constexpr std::string_view API_PREFIX = "/api";
inline constexpr std::string_view TOKEN_COOKIE = "qv_access_token";
inline constexpr std::string_view TOKEN_QUERY_PARAM = "token";

/// Checks a request of any method. Returns the response of the first guard that stops it, or `std::nullopt` if it may
/// pass.
/// 1. 403 for a foreign Origin, which is that of another page in the person's browser. An Origin of this machine
///    without a port may pass, but its cookie counts only if its scheme's default port is the core's.
/// 2. 303 if the address contains the token, which is swapped for a cookie: a browser sends no header on its first
///    visit.
/// 3. 401 for the API without the token, but for its health, since programs other than browsers send no Origin at all.
///    The interface's files need no token: they contain nothing of the person's, and must be able to say where the
///    token is.
std::optional<http::Response> guard(const http::Request& request, std::string_view token, std::uint16_t port);

}  // namespace qv_core::api
