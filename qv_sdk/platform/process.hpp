#pragma once

#include <cstdint>

namespace qv_sdk::platform {

std::int64_t process_id();

/// Returns the same number throughout a process, and another one in each child that it forks afterwards. Unlike
/// `process_id`, needs no system call.
std::uint64_t fork_count();

/// Sets what the system's tools show for the calling thread: at most 15 characters.
void name_this_thread(const char* name);

}  // namespace qv_sdk::platform
