#pragma once

#include <filesystem>
#include <string>
#include <string_view>

/// Small files, read and written whole. A failure is a std::filesystem::filesystem_error.
///
/// What is written goes to "<name>.<pid>.part" first, readable by its owner alone, and gets its name once it is on the
/// disk: no reader ever sees half of it, and no kill leaves half of it behind under that name.
namespace qv_core {

std::string read_file(const std::filesystem::path& path);

void replace_file(const std::filesystem::path& path, std::string_view content);

/// Fails when anything has the name already, and leaves that as it is.
void create_file(const std::filesystem::path& path, std::string_view content);

}  // namespace qv_core
