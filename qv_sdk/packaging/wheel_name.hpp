#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "qv_sdk/packaging/version.hpp"

namespace qv_sdk::packaging {

/// What the name of a wheel's file says (PEP 427): "Some_Lib-1.2-py2.py3-none-any.whl".
struct WheelName {
  std::string distribution;  ///< as `canonical_package` writes it: "some-lib"
  Version version;
  bool is_pure;  ///< it is for any Python 3, on any system
};

/// Nothing for a name that is none.
std::optional<WheelName> read_wheel_name(std::string_view file_name);

}  // namespace qv_sdk::packaging
