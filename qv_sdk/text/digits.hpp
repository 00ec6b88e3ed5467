#pragma once

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <optional>
#include <string_view>

/// ASCII digits and letters, as the grammars of dates, versions and addresses define them.
namespace qv_sdk::text {

constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

/// Returns whether the text is a number in the digits 0 to 9, of any length: no sign, and no digits of other scripts.
constexpr bool is_digits(std::string_view text) { return !text.empty() && std::ranges::all_of(text, is_digit); }

/// Returns the value of one to nine digits, or `std::nullopt` for any other text.
constexpr std::optional<int> small_number(std::string_view text) {
  if (!is_digits(text) || text.size() > 9) {
    return std::nullopt;
  }
  int value = 0;
  for (const char c : text) {
    value = value * 10 + (c - '0');
  }
  return value;
}

/// Returns the value of digits with or without a sign, or `std::nullopt` for any other text and for a number beyond 64
/// bits.
inline std::optional<std::int64_t> whole_number(std::string_view text) {
  if (!is_digits(text.substr(text.starts_with('-') || text.starts_with('+') ? 1 : 0))) {
    return std::nullopt;
  }
  text.remove_prefix(text.starts_with('+') ? 1 : 0);
  std::int64_t value = 0;
  const bool fits = std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc();
  return fits ? std::optional(value) : std::nullopt;
}

constexpr bool is_hex_digit(char c) { return is_digit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F'); }

/// Returns the value of the first `count` hexadecimal digits, or `std::nullopt` if the text begins with fewer.
constexpr std::optional<unsigned> hex_prefix(std::string_view text, std::size_t count) {
  if (text.size() < count || !std::ranges::all_of(text.substr(0, count), is_hex_digit)) {
    return std::nullopt;
  }
  unsigned value = 0;
  for (const char c : text.substr(0, count)) {
    value = value * 16 + static_cast<unsigned>(is_digit(c) ? c - '0' : (c | 0x20) - 'a' + 10);
  }
  return value;
}

}  // namespace qv_sdk::text
