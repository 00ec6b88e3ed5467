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

/// Replaces the stored fields of a file. Does nothing if `meta` is no object, or if none of its fields can be stored. A
/// field that doesn't fit is left out, and the others stay.
void store_meta(storage::Database& project_db, std::string_view key, const qv_sdk::text::Json& meta);

/// Returns the "fields", and how many were "dropped". Returns `std::nullopt` if the plug-in has no such file, or if the
/// file has no fields that can be read.
std::optional<qv_sdk::text::JsonObject> meta_of(storage::Database& project_db, std::string_view plugin_id,
                                                std::string_view key);

}  // namespace qv_core::run
