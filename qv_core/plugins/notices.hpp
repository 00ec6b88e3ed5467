#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace qv_core::plugins {

/// What a person reads of a Python package that a plug-in carries. All of it is sound UTF-8.
struct Notice {
  std::string name;
  std::string version;
  std::string licence;  ///< what the package calls it, or empty
  std::string text;     ///< every licence and notice that it ships, or empty

  bool operator==(const Notice&) const = default;
};

/// The packages that a plug-in's worker imports from `libs`, a folder that needn't be there, and from `overlays`, the
/// fresher archives that go before it: a package in one of these hides the copy in `libs`. They are sorted by name,
/// in any case of letters.
///
/// All is read from what Python's tools keep with each package, its ".dist-info" folder, wherever that lies. What can't
/// be read is a warning, and left out: a folder costs its package, an archive all that it holds.
/// Waits for the disk.
std::vector<Notice> notices_for(const std::filesystem::path& libs, const std::vector<std::filesystem::path>& overlays);

}  // namespace qv_core::plugins
