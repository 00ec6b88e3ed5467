/*
 * Checks the request headers of a plug-in at two points. checked_header_name and
 * check_header_value refuse a bad one with a RecordError, while headers_of silently drops it from
 * a stored payload. Both ways rest on is_header_name and is_header_value, so they agree on what a
 * request can carry.
 */
#include "qv_sdk/transport.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "qv_sdk/records.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk {
namespace {

constexpr std::string_view TOKEN_SIGNS = "!#$%&'*+-.^_`|~";  // RFC 9110

}  // namespace

bool is_login(std::string_view header_name) {
  // The entries must be in lower case, since the name is trimmed and lowered before it is
  // compared: " Cookie " counts as a login.
  constexpr std::string_view LOGINS[] = {"authorization", "cookie", "proxy-authorization"};
  return std::ranges::find(LOGINS, text::lower(text::trim(header_name))) != std::end(LOGINS);
}

bool is_header_name(std::string_view name) {
  return !name.empty() && std::ranges::all_of(name, [](char c) {
    return text::is_letter(c) || text::is_digit(c) || TOKEN_SIGNS.find(c) != std::string_view::npos;
  });
}

bool is_header_value(std::string_view value) {
  return std::ranges::none_of(value, [](char c) { return c == '\r' || c == '\n' || c == '\0'; });
}

std::string checked_header_name(std::string_view name) {
  std::string normalised = text::lower(text::trim(name));
  if (normalised.empty()) {
    throw RecordError("header name must be a non-empty string, got " + text::quote(name));
  }
  // The binary search needs RESERVED_HEADERS in ascending order and in lower case. An entry out of
  // place could be missed.
  if (std::ranges::binary_search(RESERVED_HEADERS, normalised)) {
    throw RecordError(fmt::format("header {} is set by the handler and cannot be supplied by a plugin (reserved: {})",
                                  text::quote(name), fmt::join(RESERVED_HEADERS, ", ")));
  }
  if (!is_header_name(normalised)) {
    throw RecordError(
        fmt::format("header {}: name must be made of letters, digits and {}", text::quote(name), TOKEN_SIGNS));
  }
  return normalised;
}

void check_header_value(std::string_view shown, std::string_view value) {
  if (!is_header_value(value)) {
    throw RecordError(fmt::format("header {}: value must not hold a line break or a NUL", shown));
  }
}

text::JsonObject headers_of(const text::Json& transport) {
  std::vector<text::JsonMember> headers;
  for (const auto& [name, value] : text::or_empty<text::JsonObject>(transport["headers"])) {
    // Numbers and booleans are kept as their text. A null, an array or an object has none, so that
    // header is left out.
    const bool has_a_text = value.is<std::string>() || value.is<bool>() || value.number();
    if (has_a_text && is_header_name(name) && is_header_value(to_text(value))) {
      headers.push_back({name, to_text(value)});
    }
  }
  return text::JsonObject(std::move(headers));
}

}  // namespace qv_sdk
