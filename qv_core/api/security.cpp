#include "qv_core/api/security.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_core/token.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/percent.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_core::api {
namespace {

namespace text = qv_sdk::text;
using text::JsonObject;

constexpr std::string_view PUBLIC_API_PATHS[] = {"/api/health"};
constexpr std::string_view TOKEN_HEADER = "authorization";
constexpr std::string_view BEARER = "bearer";
constexpr std::string_view IPV6_LOOPBACK = "[::1]";

/// Names below "localhost" always lead to this machine. A browser sends cookies to every port of a name, so a person
/// who enters by such a name, rather than by 127.0.0.1, keeps the token's cookie from programs on other ports.
bool is_own_host(std::string_view host) {
  const std::string name = text::lower(host);
  return name == "127.0.0.1" || name == "localhost" || name == IPV6_LOOPBACK || name.ends_with(".localhost");
}

/// Returns `std::nullopt` for a scheme without ports, which a desktop shell may have for its own pages.
std::optional<std::uint16_t> default_port(std::string_view scheme) {
  return http::same_word(scheme, "http")    ? std::optional<std::uint16_t>(80)
         : http::same_word(scheme, "https") ? std::optional<std::uint16_t>(443)
                                            : std::nullopt;
}

/// Who has sent a request, as far as its Origin tells.
enum class Sender {
  OWN,      ///< the interface, or a program other than a browser
  LOCAL,    ///< a page on its scheme's default port of this machine, which is another program's
  FOREIGN,  ///< any other page
};

Sender sender_of(const http::Request& request, std::uint16_t port) {
  const auto header = request.headers.find("origin");
  if (!header) {
    return Sender::OWN;
  }
  std::string_view origin = *header;
  const std::string_view scheme = text::consume_until(origin, ":");
  if (!text::consume_prefix(origin, "//")) {
    return Sender::FOREIGN;
  }
  const std::string_view authority = text::before_first(origin, "/");
  const std::string_view host =
      authority.starts_with(IPV6_LOOPBACK) ? IPV6_LOOPBACK : text::before_first(authority, ":");
  std::string_view rest = authority.substr(host.size());
  if (!is_own_host(host)) {
    return Sender::FOREIGN;
  }
  if (rest.empty()) {
    return default_port(scheme).value_or(port) == port ? Sender::OWN : Sender::LOCAL;
  }
  return text::consume_prefix(rest, ":") && text::small_number(rest) == port ? Sender::OWN : Sender::FOREIGN;
}

bool needs_token(std::string_view path) {
  return path.starts_with(API_PREFIX) && std::ranges::find(PUBLIC_API_PATHS, path) == std::end(PUBLIC_API_PATHS);
}

/// Returns the token in the bearer header, even a wrong one, since no foreign page can send that header. Looks at the
/// cookie only if there is none. A browser adds the cookie to the requests of every page of this machine, so it counts
/// only for the core's own.
std::string_view presented_token(const http::Request& request, Sender sender) {
  if (std::string_view header = request.headers.find(TOKEN_HEADER).value_or("");
      http::same_word(text::consume_until(header, " "), BEARER) && !header.empty()) {
    return text::trim(header);
  }
  return sender == Sender::OWN ? request.cookie(TOKEN_COOKIE).value_or("") : "";
}

/// Returns the token as the cookie contains it. It is encoded if it has characters that would end the cookie or its
/// header, as one that a person has written may.
std::string cookie_form(std::string_view token) {
  const auto ends_it = [](unsigned char c) { return c == ';' || c < ' ' || c == 0x7f; };
  return std::ranges::any_of(token, ends_it) ? text::percent_encode(token) : std::string(token);
}

/// Accepts the cookie's form in a bearer header too, since the interface copies it from there.
bool has_token(const http::Request& request, Sender sender, std::string_view token) {
  const std::string_view presented = presented_token(request, sender);
  return token_is_valid(presented, token) || token_is_valid(presented, cookie_form(token));
}

/// The cookie is not HttpOnly, since the interface's scripts read it to make their bearer header.
http::Response swap_for_cookie(const http::Request& request, std::string_view token) {
  const std::string location = fmt::format("http://{}{}", request.headers.find("host").value(),
                                           request.target.without_parameter(TOKEN_QUERY_PARAM));
  return {303,
          {{"Location", location},
           {"Set-Cookie", fmt::format("{}={}; Path=/; SameSite=strict", TOKEN_COOKIE, cookie_form(token))}}};
}

}  // namespace

std::optional<http::Response> guard(const http::Request& request, std::string_view token, std::uint16_t port) {
  const Sender sender = sender_of(request, port);
  if (sender == Sender::FOREIGN) {
    return http::json_response(JsonObject{{"error", "origin_not_allowed"}}, 403);
  }
  if (token_is_valid(request.target.parameter(TOKEN_QUERY_PARAM).value_or(""), token)) {
    return swap_for_cookie(request, token);
  }
  if (needs_token(request.target.path()) && !has_token(request, sender, token)) {
    return http::json_response(
        JsonObject{{"error", "missing_or_invalid_token"},
                   {"hint", "the access token is in the 'access-token' file in the install directory"}},
        401);
  }
  return std::nullopt;
}

}  // namespace qv_core::api
