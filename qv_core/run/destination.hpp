#pragma once

#include <filesystem>

#include "qv_core/paths.hpp"
#include "qv_core/projects.hpp"

namespace qv_core::run {

/// Returns whether the disk with the destination is away, so that files would land on another one. `mount` is where an
/// earlier run has found that disk, or empty.
///
/// If a missing folder is all that can be seen, it may just have been deleted. But if its parent is missing too, it may
/// only be made anew in the installation and the downloads folder. Blocks on the disk.
bool destination_is_stranded(const std::filesystem::path& destination, const std::filesystem::path& mount,
                             const CorePaths& paths);

/// Makes the project's destination if it isn't there. Returns whether it did. Throws RunError if the destination is
/// stranded or can't be made, or if its real place isn't known without the portable root. Blocks on the disk.
bool make_destination(const Project& project, const std::filesystem::path& mount, const CorePaths& paths);

}  // namespace qv_core::run
