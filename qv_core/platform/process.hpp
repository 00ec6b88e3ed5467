#pragma once

#include <cstdint>

#include "qv_core/environment.hpp"

namespace qv_core::platform {

std::int64_t process_id();

Environment own_environment();

/// What the system's tools show for the calling thread: at most 15 characters.
void name_this_thread(const char* name);

/// Makes writing to standard output and error harmless, whatever has become of whoever was to read them. A reader that
/// is gone would else end the process, and the number of a closed stream would go to the next socket.
void secure_standard_output();

}  // namespace qv_core::platform
