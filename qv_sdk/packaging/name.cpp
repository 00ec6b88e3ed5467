#include "qv_sdk/packaging/name.hpp"

#include <algorithm>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk::packaging {
namespace {

bool may_end(char c) { return text::is_digit(c) || text::is_letter(c); }
bool is_separator(char c) { return text::contains("-_.", {&c, 1}); }

}  // namespace

std::string_view leading_word(std::string_view text) {
  const auto* const end = std::ranges::find_if_not(text, [](char c) { return may_end(c) || is_separator(c); });
  return {text.begin(), end};
}

bool is_package_name(std::string_view name) {
  return !name.empty() && leading_word(name) == name && may_end(name.front()) && may_end(name.back());
}

std::string canonical_package(std::string_view name) {
  std::string canonical;
  for (const char c : name) {
    if (!is_separator(c)) {
      canonical += c;
    } else if (!canonical.ends_with('-')) {
      canonical += '-';
    }
  }
  return text::lower(canonical);
}

}  // namespace qv_sdk::packaging
