/*
 * Puts a scheme in front of typed hosts, and cuts names and passwords out of addresses, whether
 * they stand alone, in running text or nested in JSON. host_begin finds where the part after the
 * slashes starts, and login_size how much of it is login. without_login applies the pair once,
 * hide_logins at each address in a line. For JSON, hide_logins and without_logins call each other
 * down to the strings.
 */
#include "qv_core/sources.hpp"

#include <algorithm>

#include "qv_sdk/domains.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core {
namespace {

namespace text = qv_sdk::text;

bool consists_of(std::string_view value, bool (*belongs)(char32_t)) {
  while (!value.empty()) {
    if (!belongs(text::take_first(value))) {
      return false;
    }
  }
  return true;
}

bool is_letter(char32_t point) { return text::is_alphanumeric(point) && !text::is_decimal(point); }

bool is_label(std::string_view value) {
  return !value.empty() && consists_of(value, [](char32_t point) {
    return point == '-' || point == '_' || text::is_alphanumeric(point);
  });
}

bool is_last_label(std::string_view value) {
  const bool is_encoded = text::length(value) > 4 && text::lower(text::truncated(value, 4)) == "xn--";
  return is_encoded ? is_label(value) : text::length(value) >= 2 && consists_of(value, is_letter);
}

bool begins_with_host(std::string_view typed) {
  std::string_view port = text::before_first(typed, "/?#");
  // Asked before consume_until takes the colon away: "site.example:" must still fail for its empty
  // port.
  const bool has_port = text::contains(port, ":");
  auto labels = text::split(text::consume_until(port, ":"), ".");
  const std::string_view last = labels.back();
  labels.pop_back();
  return !labels.empty() && std::ranges::all_of(labels, is_label) && is_last_label(last) &&
         (!has_port || (!port.empty() && consists_of(port, text::is_decimal)));
}

/// Returns the length of the login at the beginning of `rest`, with its "@". `rest` is what follows the slashes of an
/// address.
///
/// A "/", "#" or blank in a password should be encoded. If it isn't, the beginning of the password stands in the place
/// of a port, and the download fails. The journal then reports this very address, so its login must be found too.
std::size_t login_size(std::string_view rest) {
  const std::string_view authority = text::before_first(rest, "/?# \t\r\n\"<>");
  std::string_view port = text::after_last(authority, "]");
  text::consume_until(port, ":");
  const std::string_view number = text::trim_end(port, ".,:;')");  // punctuation of the sentence around the address
  const bool is_valid = text::contains(authority, "@") || number.empty() || text::is_digits(number);
  // In "user:pa/ss@site" the port would be "pa", so the search goes on past the slash to the "@"
  // at 10, and the result is 11. Without an "@", npos + 1 wraps to 0.
  return is_valid ? authority.rfind('@') + 1 : text::before_first(rest, "\r\n\"<>").find('@') + 1;
}

text::Json without_logins(const text::Json& value) {
  if (const auto* const line = value.get_if<std::string>()) {
    return hide_logins(*line);
  }
  if (const auto* const members = value.get_if<text::JsonObject>()) {
    return hide_logins(*members);
  }
  const auto* const elements = value.get_if<text::JsonArray>();
  return elements == nullptr ? value : text::array_of(*elements, without_logins);
}

}  // namespace

std::string with_scheme(std::string_view typed) {
  const std::string_view address = text::trim(typed);
  return (begins_with_host(address) ? "https://" : "") + std::string(address);
}

std::size_t host_begin(std::string_view address) {
  const std::size_t end = std::min(address.find_first_of(":/\\?#"), address.size());
  const std::string_view rest = address.substr(end);
  // Six characters are enough to tell "https" from a longer scheme.
  const std::string scheme = text::lower(address.substr(0, std::min<std::size_t>(end, 6)));
  const bool is_web = rest.starts_with(':') && (scheme == "http" || scheme == "https");
  return is_web || rest.starts_with("://") ? std::min(address.find_first_not_of("/\\", end + 1), address.size()) : 0;
}

std::string without_login(std::string address) {
  const std::size_t begin = host_begin(address);
  address.erase(begin, login_size(std::string_view(address).substr(begin)));
  return address;
}

std::string hide_logins(std::string_view line) {
  std::string result;
  for (std::size_t colon = 0; (colon = line.find(':')) != std::string_view::npos;) {
    std::size_t scheme = colon;
    while (scheme > 0 && text::is_letter(line[scheme - 1])) {
      --scheme;
    }
    const std::size_t host = host_begin(line.substr(scheme));  // 0 where that is no address
    const std::size_t end = host == 0 ? colon + 1 : scheme + host;
    result += line.substr(0, end);
    line.remove_prefix(end);
    line.remove_prefix(host == 0 ? 0 : login_size(line));
  }
  return result.append(line);
}

text::JsonObject hide_logins(const text::JsonObject& params) {
  // Only values are searched; the members' names stay as they are.
  return text::object_of(params, [](const auto& /*name*/, const text::Json& value) { return without_logins(value); });
}

std::string host_in(std::string_view address) { return qv_sdk::host_of(address).value_or("an address without a host"); }

}  // namespace qv_core
