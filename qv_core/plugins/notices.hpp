#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace qv_core::plugins {

/// The licence of a Python package that a plug-in carries, for a person to read. All members are valid UTF-8.
struct Notice {
  std::string name;
  std::string version;
  std::string licence;  ///< what the package calls it, or empty
  std::string text;     ///< every licence and notice that it ships, or empty

  bool operator==(const Notice&) const = default;
};

/// Returns the packages that a plug-in's worker can import, sorted by name, ignoring case. They come from `libs`, a
/// folder that may be missing, and from `overlays`, the newer archives that go before it: a package in one of these
/// hides the copy in `libs`.
///
/// All is read from the ".dist-info" folder that Python's tools keep with each package, on the disk or in an archive.
/// If one on the disk can't be read, its package is left out; if an archive can't, all of its packages are. Either is
/// logged. Blocks on the disk.
std::vector<Notice> notices_for(const std::filesystem::path& libs, const std::vector<std::filesystem::path>& overlays);

}  // namespace qv_core::plugins
