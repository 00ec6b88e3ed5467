#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

namespace qv_core::platform {

/// Stands between the folders of the variable PATH.
extern const std::string_view PATH_SEPARATOR;

/// The file that this process runs, as the system knows it: absolute and with links resolved.
std::filesystem::path running_program();

/// Whether this is a file that the process may run.
bool is_program(const std::filesystem::path& file);

/// The folders in which the system looks for a program by its name, in their order. Relative ones are left out.
std::vector<std::filesystem::path> search_path();

}  // namespace qv_core::platform
