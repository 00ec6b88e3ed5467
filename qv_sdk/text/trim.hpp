#pragma once

#include <string_view>

namespace qv_sdk::text {

/// The text without white space at either end: what Unicode and Python's `str.strip()` count as white space.
std::string_view trim(std::string_view text);

}  // namespace qv_sdk::text
