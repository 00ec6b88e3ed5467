#pragma once

#include <cstdlib>
#include <map>
#include <string>

namespace qv_core::platform {

/// Variables by their names.
using Environment = std::map<std::string, std::string>;

/// A variable of this process's environment. One that isn't set is empty: to the core, the two are the same.
inline std::string environment_value(const char* name) {
  const char* const value = std::getenv(name);
  return value == nullptr ? "" : value;
}

}  // namespace qv_core::platform
