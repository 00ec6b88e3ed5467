#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>

#include "qv_sdk/platform/environment.hpp"

namespace qv_core::platform {

using qv_sdk::platform::environment_value;

/// Variables by their names.
using Environment = std::map<std::string, std::string>;

/// Where the system says that the person's downloads go, if it says so. The folder may have been moved, and may have a
/// name in the person's language.
std::optional<std::filesystem::path> known_downloads();

}  // namespace qv_core::platform
