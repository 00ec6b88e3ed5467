#pragma once

#include <string>
#include <string_view>

#include "qv_sdk/http/client.hpp"

/// How the core asks the services outside of this machine that it is built to use.
namespace qv_core::outside {

/// The address of a service, without a "/" at its end: what the environment's `variable` says, or else the build.
std::string service_url(const char* variable, std::string_view built_in);

/// What each of them is asked with. They may know who asks. Throws http::Failure for the address of a service that this
/// build doesn't know, which begins with its path.
qv_sdk::http::Request request(std::string url);

}  // namespace qv_core::outside
