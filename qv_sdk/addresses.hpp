#pragma once

#include <string>
#include <string_view>
#include <vector>

/// Tells IP addresses on the internet from those inside somebody's own network.
namespace qv_sdk {

/// Whether the text is an IPv4 address: four decimal parts without leading zeros.
bool is_ipv4_literal(std::string_view text);

/// Whether the text is an IPv6 address as in RFC 4291, without brackets. It may have a zone after "%".
bool is_ipv6_literal(std::string_view text);

/// Whether the address isn't globally reachable, or is multicast. Returns false for a text that is no IP address.
bool in_own_network(std::string_view address);

/// Returns the addresses that the host resolves to, without duplicates and sorted as text. If there are none, the host
/// is unknown, and must not be taken for a public one. Blocks for as long as the system's resolver takes.
std::vector<std::string> addresses_of(std::string_view host);

}  // namespace qv_sdk
