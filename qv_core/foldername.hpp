#pragma once

#include <array>
#include <cstddef>
#include <string>
#include <string_view>

/// The rules for names on disk, which are the same on every system: a project made on Linux may be opened from Windows.
/// The interface proposes folder names by the same rules, and the two must stay identical.
namespace qv_core::foldername {

inline constexpr std::size_t MAX_LENGTH = 80;  ///< in code points
inline constexpr std::size_t MAX_BYTES = 255;  ///< the most that a disk takes for any name; an emoji has four

/// The forbidden characters, besides the control characters below U+0020.
inline constexpr std::string_view FORBIDDEN = R"(<>:"/\|?*)";

inline constexpr auto RESERVED = std::to_array<std::string_view>(
    {"con",  "prn",  "aux",  "nul",  "com1", "com2", "com3", "com4", "com5", "com6", "com7",
     "com8", "com9", "lpt1", "lpt2", "lpt3", "lpt4", "lpt5", "lpt6", "lpt7", "lpt8", "lpt9"});

bool is_forbidden(char character);

/// Returns whether the name, up to its last dot, is one of `RESERVED`. Ignores case.
bool is_reserved(std::string_view name);

/// Returns a folder name for a project's name that every file system accepts, or `fallback` if nothing of the name is
/// left.
std::string folder_name_for(std::string_view name, std::string_view fallback);

}  // namespace qv_core::foldername
