#pragma once

#include "qv_core/api/router.hpp"

/// What the core says of itself.
namespace qv_core::api {

qv_sdk::text::JsonObject health(const Call& call);
qv_sdk::text::JsonObject about_this_build(const Call& call);
awaitable<qv_sdk::text::JsonObject> capabilities(const Call& call);

/// What the wizard needs before a person has typed anything.
qv_sdk::text::JsonObject defaults(const Call& call);

/// What is known of a newer version. Nobody is asked.
qv_sdk::text::JsonObject update_status(const Call& call);

/// The same, after a look at the feed.
awaitable<qv_sdk::text::JsonObject> check_updates(const Call& call);

}  // namespace qv_core::api
