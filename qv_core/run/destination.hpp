#pragma once

#include <filesystem>

#include "qv_core/paths.hpp"

namespace qv_core::run {

/// Returns whether the disk with the destination seems to be away. If only the folder is missing, it may just have been
/// deleted. If its parent is missing too, it is made anew only in the installation and the downloads folder: anywhere
/// else, the files would land on the wrong disk.
bool destination_is_stranded(const std::filesystem::path& destination, const CorePaths& paths);

/// Makes the destination if it isn't there. Returns whether it did. Throws RunError if the destination is stranded or
/// can't be made. Blocks on the disk.
bool make_destination(const std::filesystem::path& destination, const CorePaths& paths);

}  // namespace qv_core::run
