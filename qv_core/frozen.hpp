#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

/// The shipped folder: this program, and beside it all that its processes need.
namespace qv_core {

/// As the first argument of the program, these choose what the process is.
inline constexpr std::string_view RUN_WORKER = "--run-worker";
inline constexpr std::string_view PACK_ENGINE = "--pack-engine";
inline constexpr std::string_view TRY_ENGINE = "--try-engine";  ///< the second half of that
inline constexpr std::string_view DRAW_PICTURES = "--draw-pictures";

/// As any argument, this makes the process the bridge between an AI app and the core.
inline constexpr std::string_view MCP = "--mcp";

/// What lies in the shipped folder. Each may be missing; its users then do without it.
inline constexpr std::string_view LIBS_DIR = "libs";          ///< shipped packages with data or native code
inline constexpr std::string_view LIBS_ZIP = "libs.zip";      ///< shipped packages of Python code alone
inline constexpr std::string_view STDLIB_ZIP = "stdlib.zip";  ///< Python's standard library, compiled
inline constexpr std::string_view TOOLS_DIR = "bin";          ///< outside programs, such as ffmpeg
inline constexpr std::string_view PICTURES = "pictures.so";   ///< what decodes pictures, for one kind of process

/// Prepares the process for every role; the entry's first step. It points the TLS libraries of this process and its
/// children at the shipped root certificates, unless the environment names others.
void bootstrap();

/// The program to start for a child of the core. The command line isn't asked: whoever starts a program chooses its
/// first word, and a file of that name in the current folder would run in the program's place. For a test or a
/// benchmark it is the program of the same build.
const std::filesystem::path& executable();

/// The folder of `executable`, in which everything that ships lies.
std::filesystem::path dist_dir();

/// Where the core and its workers look for a program by its name: among the shipped ones, and then on PATH.
std::vector<std::filesystem::path> program_folders();

/// Where in the shipped folder a worker looks for modules, in this order, before the standard library's archive.
std::vector<std::filesystem::path> shipped_search_path();

}  // namespace qv_core
