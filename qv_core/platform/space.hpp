#pragma once

#include <cstdint>
#include <filesystem>
#include <system_error>

namespace qv_core::platform {

/// Returns whether `error` says that there was no disk space for one of the core's own files. That includes "file too
/// large": these files are small, so it means a limit that somebody has set, and not one of the disk.
bool is_out_of_space(const std::error_code& error);

/// Reserves disk space for a file to grow by `bytes`, and leaves its length as it is. Throws
/// std::filesystem::filesystem_error. Some disks can't reserve any: there, this does nothing.
void reserve_space(const std::filesystem::path& file, std::int64_t bytes);

}  // namespace qv_core::platform
