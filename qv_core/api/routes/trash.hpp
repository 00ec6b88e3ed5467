#pragma once

#include "qv_core/api/router.hpp"

namespace qv_core::api {

/// With the limit, which alone tells an empty trash from one that is switched off.
qv_sdk::text::JsonObject list_trash(const Call& call);

awaitable<qv_sdk::text::JsonObject> restore_from_trash(const Call& call, const std::string& record_id,
                                                       std::string locale);
http::Response forget_deleted(const Call& call, const std::string& record_id);
http::Response empty_trash(const Call& call);

}  // namespace qv_core::api
