#pragma once

#include <array>
#include <filesystem>
#include <span>
#include <string_view>

#include "qv_core/storage/connection.hpp"

/// A project's own database: its files, their groups and its journal. All of it can grow again from what the core's
/// database holds, so deleting a project's folder is a repair and no loss.
namespace qv_core::storage {

inline constexpr std::string_view PROJECT_DB_NAME = "project.db";

enum class ItemState {
  PENDING,    ///< announced, and still to be fetched
  ACTIVE,     ///< bytes are moving; it can't outlive the worker
  DONE,       ///< the file landed
  FAILED,     ///< the file ended in failure
  FILTERED,   ///< the plug-in turned it down on its headers
  CANCELLED,  ///< withdrawn before it finished
  DISCARDED,  ///< thrown away by the person
};

constexpr auto texts_of(ItemState) {
  return std::to_array<std::string_view>({"pending", "active", "done", "failed", "filtered", "cancelled", "discarded"});
}

/// A file in one of these is settled, and a later run doesn't fetch it again. Were a filtered one not, every rescan
/// would ask for it only to turn it down once more; were a cancelled one, one click would block it for good.
inline constexpr std::array TERMINAL_STATES{ItemState::DONE, ItemState::FAILED, ItemState::FILTERED};

namespace project_db {
extern const std::span<const Migration> MIGRATIONS;
}

/// Opens it at the newest version, and makes the folder and the file when they are missing: a caller that must make
/// nothing looks for the file first, and has no folder made. There can be hundreds of these, so each is migrated only
/// when it is opened.
Database open_project_db(const std::filesystem::path& project_dir, const OpenOptions& options = {});

}  // namespace qv_core::storage
