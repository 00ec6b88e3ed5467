#pragma once

#include "qv_core/environment.hpp"

namespace qv_core::platform {

Environment own_environment();

/// Makes writing to standard output and error harmless, whatever has become of whoever was to read them. A reader that
/// is gone would else end the process, and the number of a closed stream would go to the next socket.
void secure_standard_output();

}  // namespace qv_core::platform
