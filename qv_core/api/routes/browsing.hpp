#pragma once

#include "qv_core/api/router.hpp"

namespace qv_core::api {

/// The folders in `path`, or the roots when there is none.
awaitable<qv_sdk::text::JsonObject> browse_folder(const Call& call, std::optional<std::string> path);

awaitable<qv_sdk::text::JsonObject> create_directory(const Call& call, qv_sdk::text::JsonObject body);

}  // namespace qv_core::api
