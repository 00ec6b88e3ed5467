#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "qv_core/platform/environment.hpp"
#include "qv_sdk/support/real_time.hpp"

namespace qv_core::platform {

/// Returns the system's name as agents and the interface read it: "windows", "macos" or "linux".
std::string_view os_name();

/// Returns whether a process with this id runs, and belongs to the same user as this one. Sends it no signal.
bool is_own_process(std::int64_t id);

Environment own_environment();

/// Makes writing to standard output and error safe, even if their reader is gone or they are closed. Otherwise such a
/// write could end the process, or go to a socket that has got the number of the closed stream.
void secure_standard_output();

/// Writes to standard error, and drops what a pipe that nobody reads has no room for. A terminal may still block.
void write_to_console(std::string_view text);

/// Returns how many descriptors this process may have open.
std::size_t descriptor_limit();

/// Raises that limit as far as the system lets a process do by itself. The usual 1,024 are few for a server.
void raise_descriptor_limit();

/// Returns what the limit was before `raise_descriptor_limit`, or `std::nullopt` if it wasn't raised. Children get that
/// one: programs that use `select` break beyond it.
std::optional<std::size_t> descriptor_limit_at_start();

/// Returns the processor time that the calling thread has used. Time that it waits on a busy machine doesn't count.
qv_sdk::RealSeconds thread_cpu_time();

}  // namespace qv_core::platform
