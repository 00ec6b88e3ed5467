#pragma once

#include <string_view>
#include <vector>

/// White space is what Python's `str.strip()` takes for it: Unicode's, and the separators U+001C to U+001F.
namespace qv_sdk::text {

/// Returns the text without white space at either end.
std::string_view trim(std::string_view text);

/// Returns whether the text holds nothing but white space.
inline bool is_blank(std::string_view text) { return trim(text).empty(); }

/// Splits the text at its white space. No word is empty.
std::vector<std::string_view> words(std::string_view text);

/// Returns the text without any of these ASCII `characters` at its end.
constexpr std::string_view trim_end(std::string_view text, std::string_view characters) {
  return text.substr(0, text.find_last_not_of(characters) + 1);
}

}  // namespace qv_sdk::text
