#include "qv_sdk/text/real.hpp"

#include <fmt/compile.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <limits>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_sdk::text {
namespace {

/// Removes a sign from the front of the text, if there is one, and returns whether it was a minus.
bool take_sign(std::string_view& text) { return !consume_prefix(text, "+") && consume_prefix(text, "-"); }

/// Returns whether a number that no double holds is too large, rather than too small. `number` has no sign.
bool is_too_large(std::string_view number) {
  const std::string_view digits = before_first(number, "eE");
  const auto magnitude =
      std::ssize(before_first(digits, ".")) - static_cast<std::int64_t>(digits.find_first_not_of("0."));

  std::string_view exponent = number.substr(std::min(digits.size() + 1, number.size()));
  const bool shrinks = take_sign(exponent);
  std::int64_t power = 0;
  if (std::from_chars(exponent.begin(), exponent.end(), power).ec == std::errc::result_out_of_range) {
    return !shrinks;
  }
  return (shrinks ? -power : power) > -magnitude;
}

}  // namespace

std::string write_real(double value) {
  if (std::isnan(value)) {
    return "nan";
  }
  // {fmt} writes an exponent where Python does, but leaves out the point of a whole number.
  std::string result = fmt::format(FMT_COMPILE("{}"), value);
  if (std::ranges::none_of(result, [](char c) { return c == '.' || is_letter(c); })) {
    result += ".0";
  }
  return result;
}

std::optional<double> read_real(std::string_view text) {
  text = trim(text);
  const bool is_negative = take_sign(text);
  if (text.starts_with('-') || text.ends_with(')')) {  // from_chars would accept a second sign, and C's "nan(1)"
    return std::nullopt;
  }
  double value = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), value);
  if (error == std::errc::invalid_argument || end != text.end()) {
    return std::nullopt;
  }
  if (error == std::errc::result_out_of_range) {
    value = is_too_large(text) ? std::numeric_limits<double>::infinity() : 0;
  }
  return is_negative ? -value : value;
}

}  // namespace qv_sdk::text
