#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/transfer/ledger.hpp"

/// What lies in a destination under the names of a file, and what a run has left there that was stopped or killed. All
/// of this blocks on the disk, throws work::PermanentError if a name leads out of the folder, and
/// std::filesystem::filesystem_error if it can't be examined.
namespace qv_sdk::transfer {

/// Returns the real path of a file that may be written.
std::filesystem::path real_path_of(const std::filesystem::path& root, const std::string& name);

/// What has the name of a file, and what has that of its partial file.
struct FilesOnDisk {
  std::filesystem::path target;
  std::filesystem::path part;
  std::optional<platform::File::Status> existing{};
  std::optional<platform::File::Status> partial{};

  bool has_file() const { return existing && existing->is_regular; }

  /// Returns whether `target` is the file of this trace, with all its bytes.
  bool is_whole(const Trace& trace) const;

  /// Returns the size of the partial file of this trace, or `std::nullopt` if it isn't there. Others may use its name
  /// once the file has its own.
  std::optional<std::int64_t> begun(const Trace& trace) const;
};

FilesOnDisk find(const std::filesystem::path& root, const std::string& name, const std::string& part);

/// Like `find`, but first completes or undoes the naming of a file that a kill has interrupted. Some disks need two
/// steps for that, and a kill in between leaves the file under both names, or an empty one under the new name.
FilesOnDisk find_repaired(const std::filesystem::path& root, const Trace& trace);

/// Returns the name of what is left of a file that the core doesn't have: its partial file, or all of it. Returns
/// `std::nullopt` if neither exists. Repairs what `find_repaired` does.
std::optional<std::string> leftover_of(const std::filesystem::path& root, const Trace& trace);

}  // namespace qv_sdk::transfer
