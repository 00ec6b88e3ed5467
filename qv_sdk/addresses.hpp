#pragma once

#include <string>
#include <string_view>
#include <vector>

/// Whether an address is on the internet or inside somebody's own network.
namespace qv_sdk {

/// Four decimal parts without leading zeros.
bool is_ipv4_literal(std::string_view text);

/// The form of RFC 4291, without brackets, with a zone after "%" or not.
bool is_ipv6_literal(std::string_view text);

/// Whether the address is not global, or is multicast. A text that is no address isn't inside anything.
bool in_own_network(std::string_view address);

/// Every address that the host resolves to, once each and sorted as text. None means unknown, never public.
/// It blocks for as long as the system's resolver takes.
std::vector<std::string> addresses_of(std::string_view host);

}  // namespace qv_sdk
