#pragma once

#include <filesystem>

namespace qv_sdk::platform {

/// Whether two paths that differ only in the case of their letters are one path.
#ifdef _WIN32
inline constexpr bool PATHS_IGNORE_CASE = true;
#else
inline constexpr bool PATHS_IGNORE_CASE = false;
#endif

/// Where `path` really leads, from the current folder if it is relative. Every link is followed, also one that dangles:
/// a file made through it would appear at its far end. Parts that aren't there stay as they are written, and so does a
/// link that leads back to itself. `std::filesystem::weakly_canonical` does none of this for such links.
std::filesystem::path real_path(const std::filesystem::path& path);

struct RealPaths {
  std::filesystem::path root;
  std::filesystem::path target;
};

/// The real paths of a folder and of a relative path from it, mostly for the price of one look at the disk.
RealPaths real_paths(const std::filesystem::path& root, const std::filesystem::path& relative);

}  // namespace qv_sdk::platform
