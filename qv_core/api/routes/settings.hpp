#pragma once

#include "qv_core/api/router.hpp"

namespace qv_core::api {

/// Every owner's form with its values, since the dialog decides from all of them what it shows.
qv_sdk::text::JsonObject read_settings(const Call& call, std::string locale);

/// Saves the values that the body has, and leaves all others.
awaitable<qv_sdk::text::JsonObject> write_settings(const Call& call, std::string owner, qv_sdk::text::JsonObject body);

awaitable<qv_sdk::text::JsonObject> reset_setting(const Call& call, std::string owner, qv_sdk::text::JsonObject body);

}  // namespace qv_core::api
