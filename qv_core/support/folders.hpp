#pragma once

#include <filesystem>
#include <vector>

/// Looking into folders that people and other programs arrange. What isn't there is no failure; what can't be told is a
/// std::filesystem::filesystem_error, so that a folder which is merely locked never passes for one that is gone.
namespace qv_core {

/// Whether anything has this name, be it a link that leads nowhere.
bool is_taken(const std::filesystem::path& path);

/// All that a folder holds, in the system's order of names. What is no folder holds nothing.
std::vector<std::filesystem::path> entries_of(const std::filesystem::path& folder);

}  // namespace qv_core
