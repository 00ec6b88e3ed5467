#pragma once

#include <filesystem>
#include <mutex>

namespace qv_core {

/// Returns the mutex to hold while only one thread of the process may use what has this path. It is the same for equal
/// paths, and lasts as long as the process.
std::mutex& mutex_for(const std::filesystem::path& path);

}  // namespace qv_core
