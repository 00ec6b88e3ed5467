#pragma once

#include "qv_core/api/router.hpp"

namespace qv_core::api {

/// The plug-ins as they were found at the start or at the last refresh, and the folders that did not load.
awaitable<qv_sdk::text::JsonObject> list_plugins(const Call& call, std::string locale);

/// For a person who has just put a plug-in or a missing program in its place.
awaitable<qv_sdk::text::JsonObject> refresh_plugins(const Call& call, std::string locale);

}  // namespace qv_core::api
