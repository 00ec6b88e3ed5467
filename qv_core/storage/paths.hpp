#pragma once

#include <filesystem>
#include <string_view>

#include "qv_sdk/paths.hpp"

namespace qv_core::storage {

using qv_sdk::PathEscapeError;
using qv_sdk::WINDOWS_DEVICE_NAMES;

/// Where a stored path lies in its project's destination. It is held to the check that it passed when the file was
/// written, so the core serves nothing that a worker could not have made.
inline std::filesystem::path resolve_within(const std::filesystem::path& root, std::string_view stored) {
  return qv_sdk::resolve_for_write(root, stored);
}

}  // namespace qv_core::storage
