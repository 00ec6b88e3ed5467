#pragma once

#include <cstdint>
#include <filesystem>
#include <string_view>

#include "qv_core/storage/database.hpp"
#include "qv_sdk/paths.hpp"

namespace qv_core::run {

/// Returns how many of a plug-in's files are on record since before the time `until`, and no longer in their folders.
/// `names` are the rules of their disk. Blocks on it, for as long as it takes to read all these folders.
std::int64_t count_missing_files(storage::Database& project_db, std::string_view plugin_id,
                                 const std::filesystem::path& destination, const qv_sdk::NameRules& names,
                                 std::string_view until);

}  // namespace qv_core::run
