#pragma once

#include "qv_core/destination_disk.hpp"
#include "qv_core/paths.hpp"
#include "qv_core/run/status.hpp"

namespace qv_core::run {

/// Returns the error for a run whose project's disk is away.
RunError disk_away_error(const std::filesystem::path& destination);

/// Makes a project's destination if it isn't there. Returns whether it did. Throws RunError if its disk is away, or if
/// the folder can't be made. Blocks on the disk.
///
/// If nobody has noted a disk, and a missing folder is all that can be seen, that may just have been deleted. But if
/// its parent is missing too, it is only made anew in the installation and the downloads folder.
bool make_destination(const DestinationDisk& disk, const CorePaths& paths);

}  // namespace qv_core::run
