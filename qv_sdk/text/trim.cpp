#include "qv_sdk/text/trim.hpp"

#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::text {
namespace {

/// Returns the text without the code points at one end for which `is_removed` returns true. `take` is `take_first` or
/// `take_last`.
template <class Predicate>
std::string_view trim_while(std::string_view text, char32_t (*take)(std::string_view&), Predicate is_removed) {
  std::string_view rest = text;
  while (!rest.empty() && is_removed(take(rest))) {
    text = rest;
  }
  return text;
}

}  // namespace

std::string_view trim(std::string_view text) {
  return trim_while(trim_while(text, take_first, is_space), take_last, is_space);
}

std::vector<std::string_view> words(std::string_view text) {
  std::vector<std::string_view> result;
  for (text = trim(text); !text.empty();) {
    const std::string_view rest = trim_while(text, take_first, [](char32_t point) { return !is_space(point); });
    result.push_back(text.substr(0, text.size() - rest.size()));
    text = trim_while(rest, take_first, is_space);
  }
  return result;
}

}  // namespace qv_sdk::text
