#pragma once

#include <span>
#include <string_view>

#include "qv_core/storage/database.hpp"
#include "qv_sdk/manifest/schema.hpp"
#include "qv_sdk/text/json.hpp"

namespace qv_core::settings {

/// The owner of the core's own settings.
inline constexpr std::string_view CORE = "core";

/// The value that is stored for a setting, or null: only what a person has changed is stored.
qv_sdk::text::Json stored(storage::Database& core_db, std::string_view owner, std::string_view key);

/// The value of each of an owner's fields: the stored one, or else its default.
qv_sdk::text::JsonObject in_force(storage::Database& core_db, std::string_view owner,
                                  std::span<const qv_sdk::SettingField> fields);

}  // namespace qv_core::settings
