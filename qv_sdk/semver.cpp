#include "qv_sdk/semver.hpp"

#include <algorithm>
#include <compare>
#include <vector>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/natural.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_sdk {
namespace {

constexpr std::size_t CORE_PARTS = 3;

/// Returns 0 for a text that isn't a number.
text::Natural number(std::string_view piece) { return text::Natural(text::is_digits(piece) ? piece : ""); }

/// One part of a pre-release. A number sorts before any other identifier.
struct Identifier {
  explicit Identifier(std::string_view piece)
      : is_word(!text::is_digits(piece)), value(number(piece)), word(is_word ? piece : "") {}
  auto operator<=>(const Identifier&) const = default;

  bool is_word;
  text::Natural value;
  std::string_view word;
};

/// A version, as it is compared: member by member, in this order.
struct SortKey {
  std::vector<text::Natural> core;
  bool is_release = true;
  std::vector<Identifier> prerelease;

  auto operator<=>(const SortKey&) const = default;
};

SortKey sort_key(std::string_view version) {
  version = text::trim(version);
  version.remove_prefix(std::min(version.find_first_not_of("vV"), version.size()));
  version = version.substr(0, version.find('+'));
  const std::size_t dash = version.find('-');

  SortKey key;
  for (const std::string_view piece : text::split(version.substr(0, dash), ".")) {
    key.core.push_back(number(text::trim(piece)));
  }
  while (key.core.size() < CORE_PARTS) {
    key.core.emplace_back();
  }
  if (dash != std::string_view::npos && dash + 1 < version.size()) {
    key.is_release = false;
    for (const std::string_view piece : text::split(version.substr(dash + 1), ".")) {
      key.prerelease.emplace_back(piece);
    }
  }
  return key;
}

}  // namespace

bool is_newer(std::string_view candidate, std::string_view current) { return sort_key(candidate) > sort_key(current); }

}  // namespace qv_sdk
