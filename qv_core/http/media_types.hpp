#pragma once

#include <filesystem>
#include <string_view>

namespace qv_core::http {

inline constexpr std::string_view DEFAULT_TYPE = "application/octet-stream";

/// Returns the type by the last extension of the file's name alone, ignoring case: the type decides what a browser will
/// run, so it never comes from the content or from a plug-in. The table is our own, and the same on every machine.
std::string_view media_type_of(const std::filesystem::path& path);

}  // namespace qv_core::http
