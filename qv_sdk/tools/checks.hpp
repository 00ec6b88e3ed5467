#pragma once

#include "qv_sdk/text/json.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_sdk::tools {

/// Returns whether the value is a text with more than white space in it.
inline bool says_something(const text::Json& value) {
  const auto* const written = value.get_if<std::string>();
  return written != nullptr && !text::is_blank(*written);
}

}  // namespace qv_sdk::tools
