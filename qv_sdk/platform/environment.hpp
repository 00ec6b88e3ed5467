#pragma once

#include <cstdlib>
#include <string>

namespace qv_sdk::platform {

/// Returns a variable of this process's environment, or "" if it isn't set.
inline std::string environment_value(const char* name) {
  const char* const value = std::getenv(name);
  return value == nullptr ? "" : value;
}

}  // namespace qv_sdk::platform
