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

/// Returns the person's downloads folder, if the system knows it. It may lie anywhere, and have a name in any language.
std::optional<std::filesystem::path> known_downloads();

}  // namespace qv_core::platform
