#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

/// The shipped folder: this program, and beside it all that its processes need.
namespace qv_core {

/// As the first argument of the program, each of these chooses the role of the process.
inline constexpr std::string_view RUN_WORKER = "--run-worker";
inline constexpr std::string_view PACK_ENGINE = "--pack-engine";
inline constexpr std::string_view TRY_ENGINE = "--try-engine";  ///< tries out what PACK_ENGINE has packed
inline constexpr std::string_view DRAW_PICTURES = "--draw-pictures";

/// As any argument, this makes the process the bridge between an AI app and the core.
inline constexpr std::string_view MCP = "--mcp";

/// The contents of the shipped folder. Each may be missing, and its users then do without it.
inline constexpr std::string_view LIBS_DIR = "libs";          ///< shipped packages with data or native code
inline constexpr std::string_view LIBS_ZIP = "libs.zip";      ///< shipped packages of Python code alone
inline constexpr std::string_view STDLIB_ZIP = "stdlib.zip";  ///< Python's standard library, compiled
inline constexpr std::string_view TOOLS_DIR = "bin";          ///< outside programs, such as ffmpeg
inline constexpr std::string_view PICTURES = "pictures.so";   ///< decodes pictures, for DRAW_PICTURES alone

/// Prepares the process for any role. To be called first in `main`. Points the TLS libraries of this process and its
/// children at the shipped root certificates, unless the environment names others.
void bootstrap();

/// Returns the program to start for a child process of the core. In a test or a benchmark, that is the program of the
/// same build. The path doesn't come from the command line: the first word there can be anything, and a file of that
/// name in the current folder would run in the program's place.
const std::filesystem::path& executable();

/// Returns the folder of `executable`, which contains everything that ships.
std::filesystem::path dist_dir();

/// Returns the folders in which the core and its workers look for a program: first that of the shipped ones, then those
/// on PATH.
std::vector<std::filesystem::path> program_folders();

/// Returns where in the shipped folder a worker looks for Python modules, in this order, before the archive of the
/// standard library.
std::vector<std::filesystem::path> shipped_search_path();

}  // namespace qv_core
