#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "qv_core/platform/environment.hpp"
#include "qv_sdk/support/real_time.hpp"

namespace qv_core::platform {

/// The system, in the word that agents and the interface read: "windows", "macos", "linux".
std::string_view os_name();

/// Whether a process of that number runs, and works for the same person as this one. It isn't disturbed.
bool is_own_process(std::int64_t id);

Environment own_environment();

/// Makes writing to standard output and error harmless, whatever has become of whoever was to read them. A reader that
/// is gone would else end the process, and the number of a closed stream would go to the next socket.
void secure_standard_output();

/// Writes to standard error, and drops what a pipe that nobody reads has no room for. A terminal may still be paused.
void write_to_console(std::string_view text);

/// How many descriptors this process may have open.
std::size_t descriptor_limit();

/// Raises that limit as far as the system lets a process do by itself. The usual 1,024 are few for a server.
void raise_descriptor_limit();

/// What the limit was before, if it has been raised. Children get that one: programs that use `select` break beyond it.
std::optional<std::size_t> descriptor_limit_at_start();

/// For how long this thread has had a processor: a busy machine doesn't count.
qv_sdk::RealSeconds thread_work();

}  // namespace qv_core::platform
