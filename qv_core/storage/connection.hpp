#pragma once

#include <filesystem>
#include <functional>
#include <span>
#include <string_view>

#include "qv_core/storage/database.hpp"
#include "qv_core/storage/migrations.hpp"

namespace qv_core::storage {

/// With a write-ahead log, requests go on reading a project while its run writes.
inline constexpr std::string_view JOURNAL_MODE = "WAL";
inline constexpr int BUSY_TIMEOUT_MS = 5000;

struct OpenOptions {
  bool create_parents = true;  ///< make the file's folder, for its owner alone, and the missing ones above it

  /// For a database that is closed again soon, or that nobody else opens. SQLite has its readers share a file beside
  /// it, for which a full disk has no room: this one then does without, and keeps everybody else out meanwhile.
  bool can_be_alone = false;

  /// Asked again and again by a statement that has waited `BUSY_TIMEOUT_MS` for another connection's lock, which then
  /// goes on waiting or fails. Without it, all fail.
  std::function<bool()> keeps_waiting{};
};

/// The one way to open the core's database or a project's: at the last version of `migrations`, with foreign keys
/// enforced, and with the function `qv_fold`.
///
/// LIKE ignores the case of ASCII letters only. To search in any script, compare `qv_fold(column)` with a pattern that
/// went through `casefold`.
Database open_database(const std::filesystem::path& path, std::span<const Migration> migrations = {},
                       const OpenOptions& options = {});

}  // namespace qv_core::storage
