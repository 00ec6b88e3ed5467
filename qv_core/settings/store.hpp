#pragma once

#include <string_view>

#include "qv_core/storage/database.hpp"
#include "qv_sdk/text/json.hpp"

namespace qv_core::settings {

/// The owner of the core's own settings.
inline constexpr std::string_view CORE = "core";

/// The value that is stored for a setting, or null: only what a person has changed is stored.
qv_sdk::text::Json stored(storage::Database& core_db, std::string_view owner, std::string_view key);

}  // namespace qv_core::settings
