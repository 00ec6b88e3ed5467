#pragma once

#include <filesystem>

namespace qv_sdk::platform {

/// Whether two paths that differ only in the case of their letters are one path.
#ifdef _WIN32
inline constexpr bool PATHS_IGNORE_CASE = true;
#else
inline constexpr bool PATHS_IGNORE_CASE = false;
#endif

/// Returns the absolute path that `path` leads to, with every link resolved. That includes dangling links, since a file
/// that is created through one appears at its target. Missing parts stay as they are written, and so does a link that
/// leads back to itself. `std::filesystem::weakly_canonical` does none of this for such links.
std::filesystem::path real_path(const std::filesystem::path& path);

/// Returns whether no link is on the way to this absolute path, as far as that exists. Follows none, and so asks only
/// the disks that the path itself names. May return false if the system can't tell.
bool is_free_of_links(const std::filesystem::path& path);

struct RealPaths {
  std::filesystem::path root;
  std::filesystem::path target;
};

/// Returns the real paths of a folder and of a relative path from it, mostly with a single system call.
RealPaths real_paths(const std::filesystem::path& root, const std::filesystem::path& relative);

}  // namespace qv_sdk::platform
