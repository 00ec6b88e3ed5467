/*
 * Works on single bytes rather than characters, so a character of several bytes becomes several
 * escapes.
 */
#include "qv_sdk/text/percent.hpp"

#include <fmt/core.h>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::text {

std::string percent_encode(std::string_view bytes) {
  std::string result;
  for (const char c : bytes) {
    if (is_letter(c) || is_digit(c) || c == '-' || c == '.' || c == '_' || c == '~') {
      result += c;
    } else {
      result += fmt::format("%{:02X}", static_cast<unsigned char>(c));
    }
  }
  return result;
}

std::string percent_decode(std::string_view text) {
  std::string result;
  result.reserve(text.size());
  while (!text.empty()) {
    // A decoded byte isn't looked at again: "%2541" gives "%41", not "A".
    const auto byte = text.front() == '%' ? hex_prefix(text.substr(1), 2) : std::nullopt;
    result += byte ? static_cast<char>(*byte) : text.front();
    text.remove_prefix(byte ? 3 : 1);
  }
  return result;
}

}  // namespace qv_sdk::text
