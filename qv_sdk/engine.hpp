#pragma once

#include <filesystem>
#include <vector>

/// Where a worker imports its plug-in's engine from. The order is decided here alone, since a wrong one fails in a way
/// that nothing reports: the shipped copy wins, and the fresher one is never used.
namespace qv_sdk {

/// Names the fresher archives that the core lends a worker. The separator is the same on every system.
inline constexpr const char* ENGINE_PATHS_ENV = "QV_ENGINE_PATHS";
inline constexpr const char* ENGINE_PATHS_SEPARATOR = ";";

/// The copies that the core named for this process, in its order.
std::vector<std::filesystem::path> engine_paths();

/// What goes first on the module search path: those copies, the plug-in's folder `libs`, and the archives in it. What
/// isn't there is left out, so that the plug-in runs on what is; a missing copy is worth a line in the log.
std::vector<std::filesystem::path> mounted_entries(const std::filesystem::path& libs);

}  // namespace qv_sdk
