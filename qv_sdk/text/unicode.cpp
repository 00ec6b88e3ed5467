/*
 * Classifies code points and converts texts by binary search in sorted tables. The three case
 * conversions share `convert`, which handles ASCII by arithmetic, looks up everything else, and
 * treats the capital sigma by its place in the word if asked to. `composed` scans the text first
 * and calls libunistring only if the scan finds a character that composing might change.
 */
#include "qv_sdk/text/unicode.hpp"

#include <uninorm.h>

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "qv_sdk/text/unicode_tables.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::text {
namespace {

using tables::Mapping;
using tables::Range;

constexpr char32_t CAPITAL_SIGMA = U'Σ';
constexpr char32_t FINAL_SIGMA = U'ς';

bool holds(std::span<const Range> table, char32_t point) {
  // Needs ranges that are sorted and don't overlap. This finds the first range that ends at or
  // after the point, so only its start is left to check: with 10 to 20 and 30 to 40, 25 finds the
  // second, which begins too late.
  const auto range = std::ranges::lower_bound(table, point, {}, &Range::last);
  return range != table.end() && range->first <= point;
}

/// A shortcut for nearly every character: these are in none of the tables of `is_space` and `is_disguised_delimiter`.
constexpr bool is_visible_ascii(char32_t point) { return point > ' ' && point <= '~'; }

void append_mapped(std::string& result, std::span<const Mapping> table, char32_t point) {
  const auto mapping = std::ranges::lower_bound(table, point, {}, &Mapping::from);
  if (mapping == table.end() || mapping->from != point) {
    append(result, point);
    return;
  }
  for (const char32_t mapped : mapping->to) {
    // A zero marks an unused place in `to`, so one character can become several.
    if (mapped != 0) {
      append(result, mapped);
    }
  }
}

constexpr char ascii_lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }
constexpr char ascii_upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }

/// Returns whether the next character that `take` finds is a letter, accents and apostrophes aside.
bool meets_letter(std::string_view text, char32_t (*take)(std::string_view&)) {
  // `text` is a copy, so taking characters from it doesn't move the caller's view.
  while (!text.empty()) {
    if (const char32_t point = take(text); !holds(tables::CASE_IGNORABLE, point)) {
      return holds(tables::CASED, point);
    }
  }
  return false;
}

enum class Sigma { ALWAYS_THE_SAME, FINAL_AT_A_WORDS_END };

template <char (*ASCII)(char)>
std::string convert(std::string_view text, std::span<const Mapping> table, Sigma sigma) {
  const auto plain = std::ranges::find_if_not(text, is_ascii);
  std::string result(text.begin(), plain);
  std::ranges::transform(result, result.begin(), ASCII);  // for nearly every text, this is all
  for (std::string_view rest(plain, text.end()); !rest.empty();) {
    if (is_ascii(rest.front())) {
      result += ASCII(rest.front());
      rest.remove_prefix(1);
      continue;
    }
    // Must be set before `take_first` shortens `rest`, so that it ends just in front of the
    // character.
    const std::string_view before = text.substr(0, text.size() - rest.size());
    const char32_t point = take_first(rest);
    // The sigma is final if a letter comes before it and none after it, as at the end of "ΟΔΟΣ".
    // One that stands alone goes through the table.
    if (point == CAPITAL_SIGMA && sigma == Sigma::FINAL_AT_A_WORDS_END && meets_letter(before, take_last) &&
        !meets_letter(rest, take_first)) {
      append(result, FINAL_SIGMA);
    } else {
      append_mapped(result, table, point);
    }
  }
  return result;
}

/// Whether composing might change the text. To look is much cheaper than to compose, and nearly always says no.
bool may_be_uncomposed(std::string_view text) {
  std::string_view rest(std::ranges::find_if_not(text, is_ascii), text.end());
  while (!rest.empty()) {
    if (holds(tables::UNCOMPOSED, take_first(rest))) {
      return true;
    }
  }
  return false;
}

}  // namespace

bool is_space(char32_t point) { return !is_visible_ascii(point) && holds(tables::SPACE, point); }
bool is_printable(char32_t point) { return holds(tables::PRINTABLE, point); }
bool is_alphanumeric(char32_t point) { return holds(tables::ALPHANUMERIC, point); }
bool is_decimal(char32_t point) { return holds(tables::DECIMAL, point); }
bool is_disguised_delimiter(char32_t point) {
  return !is_visible_ascii(point) && holds(tables::DISGUISED_DELIMITER, point);
}

std::string lower(std::string_view text) {
  return convert<ascii_lower>(text, tables::LOWER, Sigma::FINAL_AT_A_WORDS_END);
}
std::string upper(std::string_view text) { return convert<ascii_upper>(text, tables::UPPER, Sigma::ALWAYS_THE_SAME); }
std::string casefold(std::string_view text) {
  // Folded texts serve for comparison, so a capital sigma gives the same result wherever it
  // stands.
  return convert<ascii_lower>(text, tables::FOLDED, Sigma::ALWAYS_THE_SAME);
}

std::string composed(std::string text) {
  if (!may_be_uncomposed(text)) {
    return text;
  }
  std::size_t size = 0;
  // Without a buffer of ours, `u8_normalize` allocates the result with `malloc`, hence `free`.
  const std::unique_ptr<std::uint8_t, decltype(&std::free)> result(
      u8_normalize(UNINORM_NFC, reinterpret_cast<const std::uint8_t*>(text.data()), text.size(), nullptr, &size),
      std::free);
  // Null means failure, as for invalid UTF-8, and the text then comes back unchanged. An empty
  // text has already returned above.
  return result ? std::string(reinterpret_cast<const char*>(result.get()), size) : text;
}

}  // namespace qv_sdk::text
