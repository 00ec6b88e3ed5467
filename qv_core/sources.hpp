#pragma once

#include <string>
#include <string_view>

namespace qv_core {

/// The address that a person means by what they typed: trimmed, and with "https://" in front when it begins with a
/// host's name. So "site.example/a" works, while a magnet link, an IP address and a path on the disk stay themselves.
std::string with_scheme(std::string_view typed);

}  // namespace qv_core
