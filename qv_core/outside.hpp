#pragma once

#include <string>
#include <string_view>

#include "qv_sdk/http/client.hpp"

/// Requests to the services outside of this machine that the core is built to use.
namespace qv_core::outside {

/// Returns the address of a service without a "/" at its end. The environment's `variable` takes precedence over the
/// `built_in` address.
std::string service_url(const char* variable, std::string_view built_in);

/// Returns a request to such a service, which is told the version of this program. Throws http::RequestError if `url`
/// begins with a "/": this build doesn't know the address of the service then.
qv_sdk::http::Request request(std::string url);

}  // namespace qv_core::outside
