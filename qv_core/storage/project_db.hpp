#pragma once

#include <array>
#include <filesystem>
#include <span>
#include <string_view>

#include "qv_core/storage/connection.hpp"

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

/// A file in one of these states is settled: when a later run announces it again, the record of its transfer stays as
/// it is. Exceptions are a failed file that lands after all, and a landed one that was written anew. `FILTERED` is
/// among them, since no run fetches such a file again: every rescan would request it only to turn it down once more.
/// `CANCELLED` isn't, or one click would block the file for good.
inline constexpr std::array TERMINAL_STATES{ItemState::DONE, ItemState::FAILED, ItemState::FILTERED};

namespace project_db {
extern const std::span<const Migration> MIGRATIONS;
}

/// Opens a project's database and migrates it to the newest version. Creates the folder and the file if they are
/// missing. A caller that must create nothing checks for the file first, and clears `create_parents`. There can be
/// hundreds of these databases, so each is migrated only when it is opened.
Database open_project_db(const std::filesystem::path& project_dir, const OpenOptions& options = {});

}  // namespace qv_core::storage
