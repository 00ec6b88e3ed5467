#pragma once

#include <string>
#include <string_view>

#include "qv_sdk/text/json.hpp"

namespace qv_core {

/// The address that a person means by what they typed: trimmed, and with "https://" in front when it begins with a
/// host's name. So "site.example/a" works, while a magnet link, an IP address and a path on the disk stay themselves.
std::string with_scheme(std::string_view typed);

/// Where the host of an address begins, or a login before it. Many clients forgive the slashes in "http:/site" and
/// "http:///site". Without a scheme, that is the beginning.
std::size_t host_begin(std::string_view address);

/// The address without the name and password that may stand before its host.
std::string without_login(std::string address);

/// Returns a line that a person, an agent or a log is to get without the logins in its addresses, wherever they stand.
std::string hide_logins(std::string_view line);

/// The same for the parameters of such a line.
qv_sdk::text::JsonObject hide_logins(const qv_sdk::text::JsonObject& params);

/// How an address is called in the log. The rest of it may hold a login.
std::string host_in(std::string_view address);

}  // namespace qv_core
