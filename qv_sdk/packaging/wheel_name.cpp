/*
 * Splits a wheel's file name at its hyphens, and gives up with `std::nullopt` as soon as a part
 * can't be right. Only the text is looked at, not the file, and unfamiliar tags merely make the
 * wheel count as not pure.
 */
#include "qv_sdk/packaging/wheel_name.hpp"

#include <algorithm>

#include "qv_sdk/packaging/name.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk::packaging {
namespace {

bool is_distribution(std::string_view name) {
  return !name.empty() && !text::contains(name, "__") && std::ranges::all_of(name, [](char c) {
    return text::is_letter(c) || text::is_digit(c) || c == '_' || c == '.';
  });
}

/// Returns whether a tag is among several that are joined by points: "py2.py3" is for two interpreters.
bool is_among(std::string_view tag, std::string_view tags) {
  // Only the tags are lowered, so `tag` must be given in lowercase.
  const std::string lowered = text::lower(tags);
  return std::ranges::count(text::split(lowered, "."), tag) > 0;
}

}  // namespace

std::optional<WheelName> read_wheel_name(std::string_view file_name) {
  if (!file_name.ends_with(".whl")) {
    return std::nullopt;
  }
  file_name.remove_suffix(4);
  const std::vector<std::string_view> parts = text::split(file_name, "-");
  // The sixth part is a build number after the version: "lib-1.0-1-py3-none-any".
  const bool has_build = parts.size() == 6;
  if ((parts.size() != 5 && !has_build) || !is_distribution(parts[0])) {
    return std::nullopt;
  }
  if (has_build && (parts[2].empty() || !text::is_digit(parts[2][0]))) {
    return std::nullopt;
  }
  try {
    // Counted from the end, the three tags are found with or without a build number.
    const auto tags = parts.end() - 3;
    return WheelName{canonical_package(parts[0]), Version(parts[1]),
                     is_among("py3", tags[0]) && is_among("none", tags[1]) && is_among("any", tags[2])};
  } catch (const InvalidVersion&) {
    return std::nullopt;
  }
}

}  // namespace qv_sdk::packaging
