#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

namespace qv_core::platform {

/// Stands between the folders of the variable PATH.
extern const std::string_view PATH_SEPARATOR;

/// Returns the program file that this process runs, absolute and with links resolved.
std::filesystem::path running_program();

/// Returns whether this is a file that the process may execute.
bool is_program(const std::filesystem::path& file);

/// Returns the folders of the variable PATH in their order, without relative ones.
std::vector<std::filesystem::path> search_path();

}  // namespace qv_core::platform
