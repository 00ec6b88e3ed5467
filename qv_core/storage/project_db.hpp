#pragma once

#include <array>
#include <filesystem>
#include <span>
#include <string_view>

#include "qv_core/storage/connection.hpp"

/// A project's own database: its files, their groups and its journal. All of it can be rebuilt from what the core's
/// database holds, so deleting a project's folder in the installation is a repair and no loss.
namespace qv_core::storage {

inline constexpr std::string_view PROJECT_DB_NAME = "project.db";

enum class ItemState {
  PENDING,    ///< announced, and still to be downloaded
  ACTIVE,     ///< being downloaded; ends with the worker at the latest
  DONE,       ///< the file landed
  FAILED,     ///< the file ended in failure
  FILTERED,   ///< the plug-in turned it down on its headers
  CANCELLED,  ///< withdrawn before it finished
  DISCARDED,  ///< thrown away by the person
};

constexpr auto texts_of(ItemState) {
  return std::to_array<std::string_view>({"pending", "active", "done", "failed", "filtered", "cancelled", "discarded"});
}

/// A later run doesn't fetch a file again that is in one of these states. `FILTERED` is among them, or every rescan
/// would request the file only to turn it down once more. `CANCELLED` isn't, or one click would block the file for
/// good.
inline constexpr std::array TERMINAL_STATES{ItemState::DONE, ItemState::FAILED, ItemState::FILTERED};

namespace project_db {
extern const std::span<const Migration> MIGRATIONS;
}

/// Opens a project's database and migrates it to the newest version. Creates the folder and the file if they are
/// missing. A caller that must create nothing checks for the file first, and clears `create_parents`. There can be
/// hundreds of these databases, so each is migrated only when it is opened.
Database open_project_db(const std::filesystem::path& project_dir, const OpenOptions& options = {});

}  // namespace qv_core::storage
