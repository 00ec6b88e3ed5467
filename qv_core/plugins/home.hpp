#pragma once

#include <array>
#include <string_view>

#include "qv_core/paths.hpp"

/// Before plug-ins had data folders, the recipe editor kept two folders at the top of the installation.
namespace qv_core::plugins {

inline constexpr std::string_view EDITOR_PLUGIN = "qv-crawler";
inline constexpr auto EDITOR_FOLDERS = std::to_array<std::string_view>({"recipes", "material"});

/// Moves them into the data folder of the plug-in that owns them now, and answers how many entries moved.
///
/// Each moves whole or not at all, and nothing is overwritten: a database that is parted from its log, or gets
/// another's, is corrupt. Every failure is a warning, and the next start tries again.
std::size_t move_editor_folders(const CorePaths& paths);

}  // namespace qv_core::plugins
