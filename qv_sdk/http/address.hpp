#pragma once

#include <string>
#include <string_view>

namespace qv_sdk::http {

/// The address as it goes to the server, with blanks and foreign letters encoded. Throws Failure for any that isn't an
/// http or https one.
std::string checked_address(std::string_view text);

}  // namespace qv_sdk::http
