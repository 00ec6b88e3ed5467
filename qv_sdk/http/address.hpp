#pragma once

#include <memory>
#include <string_view>

#include "qv_sdk/http/curl.hpp"

namespace qv_sdk::http {

/// An address in the hands of curl's own parser: a second one might see another host in it than the one that is asked.
using ParsedAddress = std::unique_ptr<CURLU, FreeWith<&Curl::url_cleanup>>;

/// The address as it goes to the server, with blanks and foreign letters encoded. Throws Failure for any that isn't an
/// http or https one.
ParsedAddress checked_address(std::string_view text);

}  // namespace qv_sdk::http
