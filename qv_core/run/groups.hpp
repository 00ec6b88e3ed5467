#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "qv_core/storage/database.hpp"
#include "qv_sdk/text/json.hpp"

/// The virtual folders that a plug-in announces. Files and other groups name theirs by its id, and may do so before it
/// is announced: it is then stored with its id for a name and without a plug-in, until the announcement completes it.
/// So the order of the records doesn't matter, and nothing has to be remembered outside the project's database.
namespace qv_core::run {

/// Returns the id of the group that a file's or a group's record names as its parent, or `std::nullopt` if that is
/// missing or blank.
std::optional<std::string> parent_in(const qv_sdk::text::JsonObject& record);

/// Stores a group that a record names, unless it is there.
void expect_group(storage::Database& project_db, std::string_view id);

/// Stores or changes a group as its plug-in announces it. One that would end up inside itself is kept without a parent.
void store_group(storage::Database& project_db, std::string_view plugin_id, const qv_sdk::text::JsonObject& record);

/// Logs a warning for each group that is named and was never announced, up to a hundred, and how many more there are.
void warn_of_missing_groups(storage::Database& project_db, std::string_view run_id);

}  // namespace qv_core::run
