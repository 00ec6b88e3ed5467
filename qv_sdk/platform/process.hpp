#pragma once

#include <cstdint>

namespace qv_sdk::platform {

std::int64_t process_id();

/// What the system's tools show for the calling thread: at most 15 characters.
void name_this_thread(const char* name);

}  // namespace qv_sdk::platform
