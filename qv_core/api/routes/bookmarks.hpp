#pragma once

#include <cstdint>

#include "qv_core/api/router.hpp"

namespace qv_core::api {

qv_sdk::text::JsonObject list_bookmarks(const Call& call);
qv_sdk::text::JsonObject add_bookmark(const Call& call, const qv_sdk::text::JsonObject& body);
qv_sdk::text::JsonObject edit_bookmark(const Call& call, std::int64_t id, const qv_sdk::text::JsonObject& body);
qv_sdk::text::JsonObject move_bookmark(const Call& call, std::int64_t id, const qv_sdk::text::JsonObject& body);

/// Answers with what stood there and where, so that it can be put back.
qv_sdk::text::JsonObject remove_bookmark(const Call& call, std::int64_t id);

/// The icon of the site that an address belongs to. A browser keeps it for a week.
http::Response bookmark_icon(const Call& call, const std::string& site);

/// Takes a picture in Base64 from whoever can ask the site with the person's own cookies: the core never does.
qv_sdk::text::JsonObject keep_bookmark_icon(const Call& call, const qv_sdk::text::JsonObject& body);

}  // namespace qv_core::api
