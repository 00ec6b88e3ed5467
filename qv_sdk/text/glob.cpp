#include "qv_sdk/text/glob.hpp"

#include <optional>

#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::text {
namespace {

bool is_among(char32_t point, std::string_view members) {
  while (!members.empty()) {
    const char32_t first = take_first(members);
    const char32_t last = members.size() > 1 && consume_prefix(members, "-") ? take_first(members) : first;
    if (first <= point && point <= last) {
      return true;
    }
  }
  return false;
}

/// Removes what stands for one character from the front of the mask, and returns whether that matches `point`.
bool take_one(std::string_view& mask, char32_t point) {
  std::string_view set = mask;
  if (consume_prefix(set, "[")) {
    const bool outside = consume_prefix(set, "!");
    if (const std::size_t end = set.find(']', 1); end != std::string_view::npos) {
      mask = set.substr(end + 1);
      return is_among(point, set.substr(0, end)) != outside;
    }
  }
  return consume_prefix(mask, "?") || take_first(mask) == point;
}

}  // namespace

bool glob_matches(std::string_view mask, std::string_view text) {
  // Only the last star ever has to be tried with more characters: what an earlier one could match, that one can too.
  std::optional<std::string_view> after_star;
  std::string_view retry_from;
  while (!text.empty()) {
    if (consume_prefix(mask, "*")) {
      after_star = mask;
      retry_from = text;
    } else if (mask.empty() || !take_one(mask, take_first(text))) {
      if (!after_star) {
        return false;
      }
      take_first(retry_from);
      mask = *after_star;
      text = retry_from;
    }
  }
  return mask.find_first_not_of('*') == std::string_view::npos;
}

}  // namespace qv_sdk::text
