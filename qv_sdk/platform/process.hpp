#pragma once

#include <cstdint>

namespace qv_sdk::platform {

std::int64_t process_id();

/// Returns the same number throughout a process, and another one in each child that it forks afterwards. Unlike
/// `process_id`, needs no system call.
std::uint64_t fork_count();

/// Registers functions that the system calls on the thread that forks this process: `before` the fork, and then one in
/// each of the two processes. They can't be removed.
void watch_forks(void (*before)(), void (*after_in_parent)(), void (*after_in_child)());

/// Sets what the system's tools show for the calling thread: at most 15 characters.
void name_this_thread(const char* name);

}  // namespace qv_sdk::platform
