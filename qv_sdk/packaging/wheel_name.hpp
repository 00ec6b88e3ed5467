#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/packaging/version.hpp"

namespace qv_sdk::packaging {

/// What the name of a wheel's file says (PEP 427): "Some_Lib-1.2-py2.py3-none-any.whl".
struct WheelName {
  std::string distribution;  ///< as `canonical_package` writes it: "some-lib"
  Version version;
  std::vector<std::string> tags;  ///< one for each interpreter, ABI and platform: "py2-none-any", "py3-none-any"
};

/// Nothing for a name that is none.
std::optional<WheelName> read_wheel_name(std::string_view file_name);

}  // namespace qv_sdk::packaging
