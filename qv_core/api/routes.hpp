#pragma once

#include "qv_core/api/router.hpp"

namespace qv_core::api {

/// The whole API.
Router build_router();

}  // namespace qv_core::api
