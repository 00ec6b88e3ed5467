#pragma once

#include <filesystem>
#include <vector>

/// For folders that people and other programs change. To look for a missing path is no error. If the system can't tell,
/// these throw std::filesystem::filesystem_error, so that a locked folder never passes for one that is gone.
namespace qv_core {

/// Returns whether anything has this name, even a link that leads nowhere.
bool is_taken(const std::filesystem::path& path);

/// Returns the paths of all that a folder holds, sorted by name. Empty if `folder` is no folder.
std::vector<std::filesystem::path> entries_of(const std::filesystem::path& folder);

/// Creates a folder in one that exists, and blocks until it is on the disk. Throws if anything has the name already.
void create_folder(const std::filesystem::path& folder);

}  // namespace qv_core
