#pragma once

#include <filesystem>
#include <span>
#include <vector>

#include "qv_sdk/platform/file.hpp"

namespace qv_sdk::platform {

/// Flushes many files by one wait for their whole disk, which takes hardly longer than the flush of a single one. Files
/// may lie on different disks.
///
/// Returns for each file whether all that was written to it is on the disk. If not, nothing is known of it, and the
/// caller must flush it by itself, which also tells what is wrong. That is so for all files of a disk
/// - if there are fewer than eight, for which it isn't worth it,
/// - if anything that was written there was lost, whosever it was,
/// - if its file system isn't known to tell of that, as those on a network aren't,
/// - if much waits to be written, since what others have written is flushed, too.
///
/// A disk is asked through its first file in `files`, and tells only of losses since that file was opened. So that one
/// must have been opened before any other file of the disk was written to.
std::vector<bool> flush_together(std::span<const File* const> files);

/// Returns the folder in which the disk of this one is mounted, or an empty path if `folder` can't be examined.
std::filesystem::path mount_of(std::filesystem::path folder);

}  // namespace qv_sdk::platform
