#pragma once

#include <filesystem>
#include <span>
#include <string_view>

#include "qv_core/storage/database.hpp"
#include "qv_core/storage/migrations.hpp"

/// The installation's one database. It holds what a person typed and chose, so all that a project can be made anew
/// from, and the state of the core itself. What grew out of running a project is in that project's own.
namespace qv_core::storage {

inline constexpr std::string_view CORE_DB_NAME = "core.db";

namespace core_db {
extern const std::span<const Migration> MIGRATIONS;
}

/// Opens it at the newest version, and makes the folder and the file when they are missing.
Database open_core_db(const std::filesystem::path& install_dir);

}  // namespace qv_core::storage
