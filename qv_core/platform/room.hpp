#pragma once

#include <cstdint>
#include <filesystem>
#include <system_error>

namespace qv_core::platform {

/// Whether one of the core's own files couldn't be written for want of room. These are small, so one that is "too
/// large" has met a limit that somebody has set, and no limit of the disk.
bool is_lack_of_room(const std::error_code& error);

/// Makes sure that a file can grow by so many bytes, which nobody else can take from then on, and leaves it as long as
/// it is. Fails with a std::filesystem::filesystem_error. Some disks can promise nothing, and aren't asked to.
void claim_room(const std::filesystem::path& file, std::int64_t bytes);

}  // namespace qv_core::platform
