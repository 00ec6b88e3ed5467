#pragma once

#include <string>
#include <string_view>

#include "qv_core/storage/statement.hpp"
#include "qv_sdk/text/json.hpp"

/// Columns that hold JSON.
namespace qv_core::storage {

/// Returns the value in a column, and null for NULL. If the column can't be read, logs a warning that names `owner` and
/// returns null: one damaged row mustn't cost the caller the whole list.
qv_sdk::text::Json read_stored(const Row& row, std::string_view column, std::string_view owner);

/// Like `read_stored`, for a column of objects. Returns an empty object in place of any other value.
qv_sdk::text::JsonObject read_stored_object(const Row& row, std::string_view column, std::string_view owner);

/// Returns the text to store for `value`.
std::string stored_text(const qv_sdk::text::Json& value);

}  // namespace qv_core::storage
