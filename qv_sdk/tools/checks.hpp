#pragma once

#include "qv_sdk/text/json.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_sdk::tools {

/// Returns whether the value is a text with more than white space in it.
inline bool has_text(const text::Json& value) {
  const auto* const text = value.get_if<std::string>();
  return text != nullptr && !text::is_blank(*text);
}

}  // namespace qv_sdk::tools
