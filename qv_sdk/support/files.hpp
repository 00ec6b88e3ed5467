#pragma once

#include <filesystem>
#include <string_view>

#include "qv_sdk/platform/file.hpp"

/// Small files, read and written whole. All of these throw std::filesystem::filesystem_error.
///
/// What is written goes to "<name>.<pid>.part" first, readable by its owner alone, and gets its name once it is on the
/// disk. So no reader ever sees half of it, and no kill leaves half of it behind under that name. With a `model`, it
/// gets the owner and the permissions of that file.
namespace qv_sdk {

using platform::read_file;

void replace_file(const std::filesystem::path& path, std::string_view content, const std::filesystem::path& model = {});

/// Like `replace_file`, for what costs nothing to lose: doesn't wait for the disk, so a power cut may leave an empty
/// file.
void replace_without_flush(const std::filesystem::path& path, std::string_view content);

/// Throws if anything has the name already, and leaves that as it is.
void create_file(const std::filesystem::path& path, std::string_view content, const std::filesystem::path& model = {});

}  // namespace qv_sdk
