#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

#include "qv_core/storage/database.hpp"
#include "qv_sdk/text/json.hpp"

/// What a source says of its files, in fields of its own: a camera, an author's note. It stands apart from the items,
/// since nobody needs it for more than one file at a time.
namespace qv_core::run {

inline constexpr std::size_t META_FIELD_LIMIT = 64;   ///< for one file
inline constexpr std::size_t META_BYTE_LIMIT = 8192;  ///< of their JSON

/// Replaces what is kept of the file, unless `meta` is no object or nothing of it can be kept. A field that doesn't fit
/// costs only itself.
void store_meta(storage::Database& project_db, std::string_view key, const qv_sdk::text::Json& meta);

/// The "fields", and how many were "dropped". Nothing when this plug-in's file has none that can be read.
std::optional<qv_sdk::text::JsonObject> meta_of(storage::Database& project_db, std::string_view plugin_id,
                                                std::string_view key);

}  // namespace qv_core::run
