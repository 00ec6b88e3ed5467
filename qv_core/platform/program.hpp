#pragma once

#include <filesystem>

namespace qv_core::platform {

/// The file that this process runs, as the system knows it: absolute and with links resolved.
std::filesystem::path running_program();

}  // namespace qv_core::platform
