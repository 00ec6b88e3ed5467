#pragma once

#include <cstdlib>
#include <string>

namespace qv_sdk::platform {

/// A variable of this process's environment. One that isn't set is empty: to the system, the two are the same.
inline std::string environment_value(const char* name) {
  const char* const value = std::getenv(name);
  return value == nullptr ? "" : value;
}

}  // namespace qv_sdk::platform
