#pragma once

#include <array>
#include <string_view>

#include "qv_core/paths.hpp"

/// An installation that is older than the data folders of plug-ins has two folders of the recipe editor at its top.
namespace qv_core::plugins {

inline constexpr std::string_view EDITOR_PLUGIN = "qv-crawler";
inline constexpr auto EDITOR_FOLDERS = std::to_array<std::string_view>({"recipes", "material"});

/// Moves these folders into the data folder of `EDITOR_PLUGIN`, which owns them now. Returns how many entries it moved.
///
/// Each folder moves whole or not at all, and nothing is overwritten: a database without its log, or with another's, is
/// corrupt. A failure is logged, and the next start tries again.
std::size_t move_editor_folders(const CorePaths& paths);

}  // namespace qv_core::plugins
