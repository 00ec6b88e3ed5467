#pragma once

#include <filesystem>

#include "qv_core/paths.hpp"

namespace qv_core::run {

/// Whether the disk with the destination seems to be away. A missing folder alone may just have been deleted; one that
/// is missing with its parent is rebuilt only in the system's own two trees, since anywhere else the files would land
/// on the wrong disk.
bool destination_is_stranded(const std::filesystem::path& destination, const CorePaths& paths);

/// Makes the destination if it isn't there, and answers whether it did. Throws RunError if it is stranded or can't be
/// made. Waits for the disk.
bool make_destination(const std::filesystem::path& destination, const CorePaths& paths);

}  // namespace qv_core::run
