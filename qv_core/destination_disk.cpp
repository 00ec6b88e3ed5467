#include "qv_core/destination_disk.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <optional>

#include "qv_core/support/sha256.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/platform/person.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core {
namespace {

namespace fs = std::filesystem;

/// The notes are values in the table of settings, whose owner is this word and the machine. Their keys are the ids of
/// the projects, or for deleted ones the folders themselves. A table of their own would be a new version of the
/// database, which no older version of the program opens. What an older one has noted names no machine, and counts as
/// this one's.
constexpr std::string_view MOUNTS = "mounts";

constexpr qv_sdk::Logger LOG("qv_core.destination_disk");

/// Returns false also for what can't be looked at, such as a folder that is mounted by the look but has no server.
bool is_there(const fs::path& path) {
  std::error_code unknown;
  return fs::exists(path, unknown);
}

bool is_empty_folder(const fs::path& path) {
  std::error_code unknown;
  return fs::is_directory(path, unknown) && fs::is_empty(path, unknown);
}

}  // namespace

/// Other projects' notes count for less: the disk may be gone for good, and its folder be an ordinary one by now.
bool DestinationDisk::is_away() const {
  const fs::path real_destination =
      qv_sdk::platform::real_path(destination_);  // the way there may be a link to the disk
  const bool is_missing = !is_there(real_destination);
  if (is_root_missing_ && is_missing) {
    return true;
  }
  const auto lacks_mount = [&](const fs::path& mount) {
    const bool would_be_hidden = is_missing || (real_destination == mount && is_empty_folder(real_destination));
    return would_be_hidden && qv_sdk::is_within(mount, real_destination) && !qv_sdk::platform::is_mounted(mount);
  };
  return (!mounts_.own.empty() && lacks_mount(mounts_.own)) ||
         std::ranges::any_of(mounts_.all,
                             [&](const fs::path& mount) { return lacks_mount(mount) && is_empty_folder(mount); });
}

MountRepository::MountRepository(storage::Database& core_db)
    : db_(core_db),
      owner_(fmt::format("{} on {}", MOUNTS, sha256_of(qv_sdk::platform::machine_id() + "mounts").substr(0, 16))) {
  try {
    if (db_.value<bool>("SELECT EXISTS (SELECT 1 FROM setting WHERE owner = ?)", MOUNTS)) {
      db_.execute("UPDATE OR REPLACE setting SET owner = ? WHERE owner = ?", owner_, MOUNTS);
    }
  } catch (const storage::DatabaseError& error) {  // on a full disk, the core has to start all the same
    LOG.warning("where disks were mounted isn't known until the next start: {}", error.what());
  }
}

KnownMounts MountRepository::known_mounts(std::string_view project_id) const {
  KnownMounts known;
  for (const storage::Row& row :
       db_.query("SELECT value, MAX(key = ?) FROM setting WHERE owner = ? AND value > '' GROUP BY value", project_id,
                 owner_)) {
    known.all.push_back(qv_sdk::text::to_path(row.get<std::string_view>(0)));
    if (row.get<bool>(1)) {
      known.own = known.all.back();
    }
  }
  return known;
}

void MountRepository::note(std::string_view project_id, const fs::path& mount) {
  const auto previous = db_.value<std::optional<std::string>>("SELECT value FROM setting WHERE owner = ? AND key = ?",
                                                              owner_, project_id);
  if (mount != previous.value_or("")) {
    db_.execute("INSERT OR REPLACE INTO setting (owner, key, value) VALUES (?, ?, ?)", owner_, project_id,
                mount.string());
  }
}

/// Leaves one row for each folder, however many projects were deleted.
void MountRepository::keep_after_deletion(std::string_view project_id) {
  db_.execute("UPDATE OR REPLACE setting SET key = value WHERE owner = ? AND key = ?", owner_, project_id);
}

}  // namespace qv_core
