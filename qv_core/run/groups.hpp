#pragma once

#include <string_view>

#include "qv_core/storage/database.hpp"
#include "qv_sdk/text/json.hpp"

namespace qv_core::run {

/// Makes or renames one of the virtual folders that a plug-in announces. One that would end up inside itself is kept
/// without a parent. A parent that isn't there is a DatabaseError.
void store_group(storage::Database& project_db, std::string_view plugin_id, const qv_sdk::text::JsonObject& record);

}  // namespace qv_core::run
