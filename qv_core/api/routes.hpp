#pragma once

#include "qv_core/api/router.hpp"

namespace qv_core::api {

/// Returns the route table of the whole API.
Router build_router();

}  // namespace qv_core::api
