#pragma once

#include <filesystem>
#include <functional>
#include <span>
#include <string_view>

#include "qv_core/storage/database.hpp"
#include "qv_core/storage/migrations.hpp"

namespace qv_core::storage {

/// With a write-ahead log, requests can read a project's database while its run writes to it.
inline constexpr std::string_view JOURNAL_MODE = "WAL";
inline constexpr int BUSY_TIMEOUT_MS = 5000;

struct OpenOptions {
  bool create_parents = true;  ///< create the file's folder, private to its owner, and any missing parents

  /// If the disk is too full for the file that SQLite's readers share, open the database in exclusive mode, which needs
  /// none. Until it is closed, no other connection can use it: set this only for a database that is closed soon, or
  /// that nobody else opens.
  bool allow_exclusive_mode = false;

  /// Called repeatedly by a statement that has waited `BUSY_TIMEOUT_MS` for another connection's lock. If it returns
  /// false, the statement throws. The default is to throw after `BUSY_TIMEOUT_MS`.
  std::function<bool()> keeps_waiting{};
};

/// Opens the core's database or a project's, and creates the file if it is missing. Migrates it to the last version of
/// `migrations`, enforces foreign keys, and defines the SQL functions `qv_fold` and `qv_search_form`. Throws a
/// DatabaseError, a MigrationError, or a std::filesystem::filesystem_error if a file or folder can't be created.
///
/// LIKE ignores the case of ASCII letters only. To search in any script, compare `qv_search_form(column)` with a
/// pattern that went through `search_form`. `qv_fold` is `casefold`: a project's database has an index on it, so its
/// results must never change.
Database open_database(const std::filesystem::path& path, std::span<const Migration> migrations = {},
                       const OpenOptions& options = {});

}  // namespace qv_core::storage
