#pragma once

#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

namespace qv_core {

/// Returns the address that a person means by what they typed: trimmed, and with "https://" in front if it begins with
/// a host's name. So "site.example/a" works, while a magnet link, an IP address and a path on the disk stay as they
/// are.
std::string with_scheme(std::string_view typed);

/// Returns the position at which the host of an address begins, or a login before it. Accepts "http:/site" and
/// "http:///site", as many clients do. Returns 0 without a scheme, and for a scheme without a host, as in "magnet:?xt".
std::size_t host_begin(std::string_view address);

/// Returns the address without the name and password that may stand before its host.
std::string without_login(std::string address);

/// Returns the line without the logins in its addresses, wherever they stand. For every line that is shown to a person
/// or an agent, or written to a log.
std::string hide_logins(std::string_view line);

/// Does the same for the parameters of such a line.
qv_sdk::text::JsonObject hide_logins(const qv_sdk::text::JsonObject& params);

/// Returns what the log calls an address: its host, or a phrase if it has none. The rest of the address may contain a
/// login.
std::string host_in(std::string_view address);

}  // namespace qv_core
