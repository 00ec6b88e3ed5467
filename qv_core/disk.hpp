#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "qv_sdk/paths.hpp"
#include "qv_sdk/platform/file.hpp"

namespace qv_core {

/// What can be seen in a folder of the disk that it is on.
struct Disk {
  /// Finds out by a small file that is in the folder for a moment. Its name ends in `mark`, which no other process may
  /// use at the same time. If a kill leaves the file, the next call with that mark removes it. Returns `std::nullopt`
  /// if no file can be made there. Blocks on the disk.
  static std::optional<Disk> of(const std::filesystem::path& folder, std::string_view mark);

  /// What to assume of a disk that must lose nothing: that names are one which only differ in case.
  static Disk unknown();

  /// Returns the same path for all ways to write that of one folder.
  std::filesystem::path fold(const std::filesystem::path& folder) const;

  qv_sdk::NameRules names{};
  std::filesystem::path top{};    ///< if case is ignored, then also in the names from here down to the folder
  std::filesystem::path mount{};  ///< see `qv_sdk::platform::mount_of`
  qv_sdk::platform::FileTime now{};
};

}  // namespace qv_core
