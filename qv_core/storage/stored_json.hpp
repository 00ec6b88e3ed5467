#pragma once

#include <string>
#include <string_view>

#include "qv_core/storage/statement.hpp"
#include "qv_sdk/text/json.hpp"

/// Columns that hold JSON.
namespace qv_core::storage {

/// The value in a column. Null for NULL, and, with a warning that names the `owner`, for what can't be read: one odd
/// row mustn't cost the list that it stands in.
qv_sdk::text::Json read_stored(const Row& row, std::string_view column, std::string_view owner);

/// The same for a column of objects, where null is an empty one.
qv_sdk::text::JsonObject read_stored_object(const Row& row, std::string_view column, std::string_view owner);

/// The text for such a column.
std::string stored_text(const qv_sdk::text::Json& value);

}  // namespace qv_core::storage
