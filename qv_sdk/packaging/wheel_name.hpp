#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "qv_sdk/packaging/version.hpp"

namespace qv_sdk::packaging {

/// The parts of a wheel's file name (PEP 427): "Some_Lib-1.2-py2.py3-none-any.whl".
struct WheelName {
  std::string distribution;  ///< as `canonical_package` writes it: "some-lib"
  Version version;
  bool is_pure;  ///< whether it runs on any Python 3 and any system
};

/// Returns `std::nullopt` if this isn't the file name of a wheel.
std::optional<WheelName> read_wheel_name(std::string_view file_name);

}  // namespace qv_sdk::packaging
