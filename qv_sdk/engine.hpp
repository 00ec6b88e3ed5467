#pragma once

#include <filesystem>
#include <vector>

/// Where a worker imports its plug-in's engine from: the package that the plug-in needs to do its work. Only this code
/// decides the order. Nothing reports a wrong one: the shipped copy would win, and the newer one never be used.
namespace qv_sdk {

/// The environment variable with the paths of newer archives, which the core lends a worker. The separator is the same
/// on every system.
inline constexpr const char* ENGINE_PATHS_ENV = "QV_ENGINE_PATHS";
inline constexpr const char* ENGINE_PATHS_SEPARATOR = ";";

/// Returns the archives that the core has named for this process, in its order.
std::vector<std::filesystem::path> engine_paths();

/// Returns what goes first on the module search path: those archives, the plug-in's folder `libs`, and the archives in
/// it. An archive that is unpacked beside itself, in a folder of its name without ".zip", is replaced by that folder:
/// some packages read files beside their code, which they couldn't find in an archive. Leaves out what doesn't exist,
/// so that the plug-in runs on the rest. Logs a warning if the core has named it.
std::vector<std::filesystem::path> mounted_entries(const std::filesystem::path& libs);

}  // namespace qv_sdk
