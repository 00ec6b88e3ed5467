#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <string_view>

/// Renames what an installation still has on its disk under the old ids of two plug-ins. No marker says what is done: a
/// folder that was renamed no longer has its old name, and one that couldn't be is tried again at the next start.
namespace qv_core::plugins {

struct RenamedPlugin {
  std::string_view old_id;
  std::string_view new_id;
};

inline constexpr auto RENAMED = std::to_array<RenamedPlugin>({
    {"yt-dlp", "video-downloader"},
    {"gallery-dl", "gallery-downloader"},
});

std::optional<std::string_view> new_id_of(std::string_view old_id);

/// Returns whether a plug-in's folder has an old id, and the folder with the new id is beside it. Unpacking a newer
/// version over an older one leaves both, and loading both would show two plug-ins for one job.
bool is_superseded(const std::filesystem::path& directory);

/// Renames the plug-ins' state folders in each project, or a person would have to sign in again. Returns how many were
/// renamed. If a project has both folders, both stay as they are. Failures are logged.
std::size_t move_state_folders(const std::filesystem::path& projects_dir);

}  // namespace qv_core::plugins
