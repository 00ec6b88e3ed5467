#pragma once

#include <filesystem>
#include <string>
#include <string_view>

/// Compares paths by their text alone. The disk isn't asked, since a share that is switched off takes minutes to
/// respond. A link and its target therefore count as two folders.
namespace qv_core {

enum class PathGrammar { POSIX, WINDOWS };

inline constexpr PathGrammar HOST_GRAMMAR =
    std::filesystem::path::preferred_separator == '/' ? PathGrammar::POSIX : PathGrammar::WINDOWS;

/// Returns the path with one of the system's own separators between two steps and none at the end, without ".", and
/// with each ".." removed together with the step before it.
std::string normalised(std::string_view path, PathGrammar grammar = HOST_GRAMMAR);

bool same_folder(const std::filesystem::path& one, const std::filesystem::path& other,
                 PathGrammar grammar = HOST_GRAMMAR);

}  // namespace qv_core
