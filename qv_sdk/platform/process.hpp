#pragma once

#include <cstdint>

namespace qv_sdk::platform {

std::int64_t process_id();

/// Reads the same throughout a process, and differently in each child that it forks afterwards. Unlike `process_id`, it
/// costs no system call.
std::uint64_t fork_count();

/// What the system's tools show for the calling thread: at most 15 characters.
void name_this_thread(const char* name);

}  // namespace qv_sdk::platform
