#pragma once

#include <filesystem>
#include <optional>

namespace qv_core::platform {

/// Where the system says that the person's downloads go, if it says so. The folder may have been moved, and may have a
/// name in the person's language.
std::optional<std::filesystem::path> known_downloads();

}  // namespace qv_core::platform
