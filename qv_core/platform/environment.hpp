#pragma once

#include <map>
#include <string>

#include "qv_sdk/platform/environment.hpp"

namespace qv_core::platform {

using qv_sdk::platform::environment_value;

/// Variables by their names.
using Environment = std::map<std::string, std::string>;

}  // namespace qv_core::platform
