#pragma once

#include <algorithm>
#include <string_view>

namespace qv_sdk::text {

/// Whether the text is a number in the digits 0 to 9, of any length: no sign, and no digits of other scripts.
constexpr bool is_digits(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

}  // namespace qv_sdk::text
