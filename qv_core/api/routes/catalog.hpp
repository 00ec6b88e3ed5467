#pragma once

#include "qv_core/api/router.hpp"

namespace qv_core::api {

/// The recipe catalogue as the core has last seen it.
awaitable<qv_sdk::text::JsonObject> catalog_status(const Call& call);

/// Which recipe of the catalogue a project runs on; empty when it is none.
awaitable<qv_sdk::text::JsonObject> project_catalog(const Call& call, std::string project_id);

/// The person says that it doesn't work.
awaitable<http::Response> signal_catalog(const Call& call, std::string project_id);

/// The person would like a recipe for a site.
awaitable<http::Response> request_recipe(const Call& call, qv_sdk::text::JsonObject body);

/// Answers once the recipe is in place.
awaitable<qv_sdk::text::JsonObject> catalog_install(const Call& call, qv_sdk::text::JsonObject body);

}  // namespace qv_core::api
