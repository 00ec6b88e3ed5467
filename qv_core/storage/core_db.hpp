#pragma once

#include <filesystem>
#include <span>
#include <string_view>

#include "qv_core/storage/database.hpp"
#include "qv_core/storage/migrations.hpp"

/// The core's database, one for each installation. It holds what a person typed and chose, from which every project can
/// be made anew, and the state of the core itself. What came of running a project is in that project's own database.
namespace qv_core::storage {

inline constexpr std::string_view CORE_DB_NAME = "core.db";

namespace core_db {
extern const std::span<const Migration> MIGRATIONS;
}

/// Opens the core's database and migrates it to the newest version. Creates the folder and the file if they are
/// missing.
Database open_core_db(const std::filesystem::path& install_dir);

}  // namespace qv_core::storage
