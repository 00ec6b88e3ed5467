#pragma once

#include <array>
#include <filesystem>
#include <iterator>
#include <optional>
#include <span>
#include <string_view>
#include <type_traits>
#include <utility>

#include "qv_core/storage/connection.hpp"
#include "qv_sdk/platform/file.hpp"

/// A project's own database: its files, their groups and its journal. The next run finds the files again from what the
/// core's database holds, so deleting a project's folder in the installation repairs a project. It does lose the
/// journal, the person's marks on files, and which files were thrown away: those are fetched again.
namespace qv_core::storage {

inline constexpr std::string_view PROJECT_DB_NAME = "project.db";

enum class ItemState {
  PENDING,    ///< announced, and still to be downloaded
  ACTIVE,     ///< being downloaded; if the core is killed, this stays until the next run ends
  DONE,       ///< the file landed
  FAILED,     ///< the file ended in failure
  FILTERED,   ///< turned down by the plug-in
  CANCELLED,  ///< withdrawn before it finished
  DISCARDED,  ///< thrown away by the person
};

constexpr auto texts_of(ItemState) {
  return std::to_array<std::string_view>({"pending", "active", "done", "failed", "filtered", "cancelled", "discarded"});
}

/// A file in one of these states is settled: when a plug-in announces it again, the record of its transfer stays as it
/// is. There are two exceptions. A failed file is active again once a later run announces it, and done if it lands
/// after all. A landed file lands again if it was written anew. `FILTERED` is among these states, since no run fetches
/// such a file again: every rescan would request it only to turn it down once more. `CANCELLED` isn't, or one click
/// would block the file for good.
inline constexpr std::array TERMINAL_STATES{ItemState::DONE, ItemState::FAILED, ItemState::FILTERED};

namespace project_db {
extern const std::span<const Migration> MIGRATIONS;
}

/// Opens a project's database and migrates it to the newest version. Creates the folder and the file if they are
/// missing. A caller that must create nothing checks for the file first, and clears `create_parents`. There can be
/// hundreds of these databases, so each is migrated only when it is opened.
Database open_project_db(const std::filesystem::path& project_dir, const OpenOptions& options = {});

/// Returns `std::nullopt` if somebody has a project's database open, or has written to it a moment ago. Otherwise,
/// returns the same for two calls only if nobody has written to it in between.
std::optional<qv_sdk::platform::File::Status> idle_project_db(const std::filesystem::path& project_dir);

/// Returns what `read` does with a project's database. Returns `std::nullopt` if somebody may be writing to it, or if
/// `read` needs more than a plain database of the newest version: open it as usual then. For callers that look at
/// thousands: if nobody uses a database, this takes a third of the time, since it needs no locks.
template <class Read>
std::optional<std::invoke_result_t<Read, Database&>> try_read_project_db(const std::filesystem::path& project_dir,
                                                                         const Read& read) {
  const auto before = idle_project_db(project_dir);
  if (!before) {
    return std::nullopt;
  }
  std::optional<std::invoke_result_t<Read, Database&>> found;
  try {
    Database db = Database::open_immutable(project_dir / PROJECT_DB_NAME);
    if (current_version(db) == std::ssize(project_db::MIGRATIONS)) {
      found = read(db);
    }
  } catch (const DatabaseError&) {  // NOLINT(bugprone-empty-catch)
  }
  return idle_project_db(project_dir) == before ? std::move(found) : std::nullopt;
}

}  // namespace qv_core::storage
