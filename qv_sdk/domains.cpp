/*
 * Cuts addresses into parts, decides whether an authority holds a well-formed host, and reduces
 * hosts to sites and brands with libpsl's Public Suffix List. `split_address` does the cutting
 * without judging the parts, and `host_in` does the judging; the functions that need a host build
 * on these two. `host_of` tidies its input first, while `host_as_written` and `read_web_address`
 * take it as it is. Malformed input gives an empty text or `std::nullopt`, but a libpsl without
 * its list throws.
 */
#include "qv_sdk/domains.hpp"

#include <libpsl.h>

#include <algorithm>
#include <set>
#include <stdexcept>

#include "qv_sdk/addresses.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk {
namespace {

using text::contains;

bool is_scheme(std::string_view text) {
  const auto belongs = [](char c) {
    return text::is_letter(c) || text::is_digit(c) || c == '+' || c == '-' || c == '.';
  };
  return !text.empty() && text::is_letter(text.front()) && std::ranges::all_of(text, belongs);
}

/// Whether the text has the form that RFC 3986 reserves for addresses after IPv6.
bool is_future_literal(std::string_view text) {
  if (!text::consume_prefix(text, "v")) {
    return false;
  }
  const std::string_view version = text::before_first(text, ".");
  // The size check asks for something after the dot: "v1.x" passes, while "v1." and "v1" don't.
  return !version.empty() && std::ranges::all_of(version, text::is_hex_digit) && text.size() > version.size() + 1;
}

/// Whether normalisation would turn a character of the authority into a delimiter. A client that normalises would then
/// find another host in it.
bool hides_delimiter(std::string_view authority) {
  while (!authority.empty()) {
    if (text::is_disguised_delimiter(text::take_first(authority))) {
      return true;
    }
  }
  return false;
}

/// Returns an empty text if the authority has no host or is malformed.
std::string host_in(std::string_view authority) {
  std::string_view host = text::after_last(authority, "@");
  if (contains(authority, "[") != contains(authority, "]") || hides_delimiter(authority)) {
    return "";
  }
  // Brackets count only around the host. "a[b]@site.example" has a pair of them, but in the login,
  // and is refused.
  if (!text::consume_prefix(host, "[")) {
    return contains(authority, "[") ? "" : text::lower(text::before_first(host, ":"));
  }
  const std::string_view literal = text::before_first(host, "]");
  // After the literal, only "]" and perhaps a port may follow: "[::1]:80" leaves "]" before the
  // colon, but "[::1]x" leaves "]x" and is refused, as is a literal that isn't closed.
  if (text::before_first(host.substr(literal.size()), ":") != "]") {
    return "";
  }
  if (is_ipv6_literal(literal)) {  // its zone names a network interface, which is case-sensitive
    const std::string_view address = text::before_first(literal, "%");
    return text::lower(address).append(literal.substr(address.size()));
  }
  return is_future_literal(literal) ? text::lower(literal) : "";
}

/// Returns `std::nullopt` if this is no port: in "http://me:pass/word@site.example/" the password is in its place.
std::optional<int> port_in(std::string_view written) {
  constexpr int LAST = 65535;
  const auto number = text::is_digits(written) ? text::whole_number(written) : std::nullopt;
  return number && *number <= LAST ? std::optional(static_cast<int>(*number)) : std::nullopt;
}

std::string normalised_host(std::string_view host) { return text::lower(text::trim_end(host, ".")); }

bool is_ip_address(std::string_view host) { return is_ipv4_literal(host) || is_ipv6_literal(host); }

/// libpsl has the list built in as a finished automaton, so there is nothing to parse or to cache.
std::optional<std::string> registrable_domain(const std::string& host) {
  // The list would take the numbers of an IP address for labels. A NUL would end the C string
  // early, so libpsl would judge a shorter name than the caller's.
  if (is_ip_address(host) || contains(host, "..") || text::has_nul(host)) {
    return std::nullopt;
  }
  const psl_ctx_t* const list = psl_builtin();
  if (list == nullptr) {
    throw std::runtime_error("this system's libpsl was built without the Public Suffix List");
  }
  // Expects a name in lower case, which `normalised_host` provides. The result points into `host`,
  // so it is copied; it is null for a bare suffix such as "co.uk".
  const char* const domain = psl_registrable_domain(list, host.c_str());
  return domain == nullptr ? std::nullopt : std::optional<std::string>(domain);
}

}  // namespace

std::optional<std::string> host_of(std::string_view source) {
  std::string host(text::trim_end(host_as_written(tidy_address(source)), "."));
  return host.empty() ? std::nullopt : std::optional(std::move(host));
}

std::string without_control_characters(std::string_view written) {
  // Without the cast, bytes from 0x80 up would be negative where char is signed, and a leading
  // non-ASCII character would be stripped as a control character.
  const auto is_control_or_blank = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
  std::string address(std::ranges::find_if_not(written, is_control_or_blank), written.end());
  std::erase_if(address, [](char c) { return c == '\t' || c == '\r' || c == '\n'; });
  return address;
}

std::string tidy_address(std::string_view typed) { return without_control_characters(text::trim(typed)); }

AddressParts split_address(std::string_view address) {
  AddressParts parts;
  // Without "//", a name before a port passes for a scheme: "site.example:8080/x" gives the scheme
  // "site.example", the path "8080/x" and no authority, hence no host.
  if (const std::string_view scheme = text::before_first(address, ":"); scheme != address && is_scheme(scheme)) {
    parts.scheme = scheme;
    address.remove_prefix(scheme.size() + 1);
  }
  if (text::consume_prefix(address, "//")) {
    parts.authority = text::before_first(address, "/?#");
    address.remove_prefix(parts.authority.size());
  }
  parts.path = text::before_first(address, "?#");
  return parts;
}

std::string host_as_written(std::string_view address) { return host_in(split_address(address).authority); }

std::optional<WebAddress> read_web_address(std::string_view address) {
  const AddressParts parts = split_address(address);
  const std::string_view host_and_port = text::after_last(parts.authority, "@");
  // Skips an IPv6 literal first, whose own colons would be mistaken for the one before the port:
  // "[::1]:80" becomes ":80", then "80".
  std::string_view written_port = text::after_last(host_and_port, "]");
  text::consume_until(written_port, ":");

  WebAddress web{text::lower(parts.scheme), host_in(parts.authority), port_in(written_port), host_and_port, parts.path};
  const bool is_web = web.scheme == "http" || web.scheme == "https";
  return is_web && !web.host.empty() && (web.port || written_port.empty()) ? std::optional(std::move(web))
                                                                           : std::nullopt;
}

bool is_address(std::string_view host) { return is_ip_address(normalised_host(host)); }

std::string site_of(std::string_view host) {
  const std::string name = normalised_host(host);
  return registrable_domain(name).value_or(name);
}

std::optional<std::string> brand_of(std::string_view host) {
  const auto domain = registrable_domain(normalised_host(host));
  return domain ? std::optional<std::string>(text::before_first(*domain, ".")) : std::nullopt;
}

std::optional<std::string> domain_of(std::string_view source) {
  const auto host = host_of(source);
  return host ? std::optional(site_of(*host)) : std::nullopt;
}

std::vector<std::string> brands_of(const std::vector<std::string>& sources) {
  std::set<std::string> brands;
  for (const std::string& source : sources) {
    if (const auto host = host_of(source)) {
      brands.insert(brand_of(*host).value_or(normalised_host(*host)));
    }
  }
  return {brands.begin(), brands.end()};
}

}  // namespace qv_sdk
