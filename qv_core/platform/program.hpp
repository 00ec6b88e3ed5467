#pragma once

#include <filesystem>
#include <vector>

namespace qv_core::platform {

/// The file that this process runs, as the system knows it: absolute and with links resolved.
std::filesystem::path running_program();

/// Whether this is a file that the process may run.
bool is_program(const std::filesystem::path& file);

/// The folders in which the system looks for a program by its name, in their order. Relative ones are left out.
std::vector<std::filesystem::path> search_path();

}  // namespace qv_core::platform
