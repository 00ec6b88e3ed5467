#pragma once

#include <ostream>

#include "qv_sdk/text/json.hpp"

namespace qv_sdk::text {

/// Lets a failed expectation print a value.
inline std::ostream& operator<<(std::ostream& stream, const Json& value) { return stream << repr(value); }

}  // namespace qv_sdk::text
