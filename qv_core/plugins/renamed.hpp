#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <string_view>

/// What an installation still keeps on its disk under the ids that two plug-ins gave up. Nothing marks what was done:
/// a folder that has moved is gone from its old name, and one that couldn't is tried again at the next start.
namespace qv_core::plugins {

struct Renaming {
  std::string_view old_id;
  std::string_view new_id;
};

inline constexpr auto RENAMED = std::to_array<Renaming>({
    {"yt-dlp", "video-downloader"},
    {"gallery-dl", "gallery-downloader"},
});

std::optional<std::string_view> new_id_of(std::string_view old_id);

/// Whether a plug-in's folder has an old id, with the new one's folder beside it: what unpacking a newer version over
/// an older one leaves. Loading both would show two plug-ins for one job.
bool is_superseded(const std::filesystem::path& directory);

/// Gives each project's state folders their new ids, or a person would have to sign in again. Answers how many moved.
/// Nothing is merged, and every failure is a warning.
std::size_t move_state_folders(const std::filesystem::path& projects_dir);

}  // namespace qv_core::plugins
