/*
 * Chooses the address of a service and fills in the request that goes to it, with the same
 * User-Agent and time limits each time.
 */
#include "qv_core/outside.hpp"

#include <fmt/core.h>

#include "qv_core/platform/environment.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/version.hpp"

namespace qv_core::outside {
namespace {

namespace http = qv_sdk::http;

constexpr qv_sdk::RealSeconds TIMEOUT{30.0};

}  // namespace

std::string service_url(const char* variable, std::string_view built_in) {
  // An empty variable counts as one that isn't set.
  const std::string chosen = platform::environment_value(variable);
  return std::string(qv_sdk::text::trim_end(chosen.empty() ? built_in : chosen, "/"));
}

http::Request request(std::string url) {
  // An empty address with a path such as "/v1" after it begins with "/", and names no host.
  if (url.starts_with('/')) {
    throw http::RequestError(http::ErrorKind::ADDRESS, "this build doesn't know the address of the service");
  }
  return {.url = std::move(url),
          .headers = {{"User-Agent", fmt::format("Quivane/{}", qv_sdk::VERSION)}},
          .connect_timeout = TIMEOUT,
          .read_timeout = TIMEOUT,
          .decodes = true};
}

}  // namespace qv_core::outside
