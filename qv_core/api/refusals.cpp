#include "qv_core/api/refusals.hpp"

#include "qv_core/api/browse.hpp"
#include "qv_core/http/response.hpp"

namespace qv_core::api {

// A clause for each type of refusal. A derived type stands before its base, and the compiler insists on that.
void throw_as_http(const std::exception_ptr& failure) {
  try {
    std::rethrow_exception(failure);
  } catch (const browse::BrowseError& refusal) {
    throw http::HttpError(400, refusal.what());
  }
}

}  // namespace qv_core::api
