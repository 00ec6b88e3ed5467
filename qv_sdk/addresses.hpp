#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Where a host's name leads, and whether that is on the internet or inside somebody's own network.
namespace qv_sdk {

/// Whether the text is an IPv4 address: four decimal parts without leading zeros.
bool is_ipv4_literal(std::string_view text);

/// Whether the text is an IPv6 address as in RFC 4291, without brackets. It may have a zone after "%".
bool is_ipv6_literal(std::string_view text);

/// Whether the address isn't globally reachable, or is multicast. Returns false for a text that is no IP address.
bool in_own_network(std::string_view address);

/// Returns the host's name in the ASCII form that resolvers and servers take ("xn--..."), or `std::nullopt` if it has
/// none. Doesn't go by the locale, as the system's and libcurl's own conversions do.
std::optional<std::string> ascii_form(const std::string& host);

/// Returns the addresses that the host resolves to, without duplicates and sorted as text. If there are none, the host
/// is unknown, and must not be taken for a public one. Blocks for as long as the system's resolver takes.
std::vector<std::string> addresses_of(std::string_view host);

}  // namespace qv_sdk
