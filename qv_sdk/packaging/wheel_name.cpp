#include "qv_sdk/packaging/wheel_name.hpp"

#include <fmt/core.h>

#include <algorithm>

#include "qv_sdk/manifest.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk::packaging {
namespace {

/// No file can have a longer one, and the number of tags grows with its cube.
constexpr std::size_t LONGEST_NAME = 255;

bool is_distribution(std::string_view name) {
  return !name.empty() && !text::contains(name, "__") && std::ranges::all_of(name, [](char c) {
    return text::is_letter(c) || text::is_digit(c) || c == '_' || c == '.';
  });
}

/// "py2.py3-none-any" stands for every choice of one from each of its three lists.
std::vector<std::string> expand(std::string_view interpreters, std::string_view abis, std::string_view platforms) {
  std::vector<std::string> tags;
  for (const std::string_view interpreter : text::split(interpreters, ".")) {
    for (const std::string_view abi : text::split(abis, ".")) {
      for (const std::string_view platform : text::split(platforms, ".")) {
        tags.push_back(text::lower(fmt::format("{}-{}-{}", interpreter, abi, platform)));
      }
    }
  }
  return tags;
}

}  // namespace

std::optional<WheelName> read_wheel_name(std::string_view file_name) {
  if (file_name.size() > LONGEST_NAME || !file_name.ends_with(".whl")) {
    return std::nullopt;
  }
  file_name.remove_suffix(4);
  const std::vector<std::string_view> parts = text::split(file_name, "-");
  const bool has_build = parts.size() == 6;
  if ((parts.size() != 5 && !has_build) || !is_distribution(parts[0])) {
    return std::nullopt;
  }
  if (has_build && (parts[2].empty() || !text::is_digit(parts[2][0]))) {
    return std::nullopt;
  }
  try {
    const auto tags = parts.end() - 3;
    return WheelName{canonical_package(parts[0]), Version(parts[1]), expand(tags[0], tags[1], tags[2])};
  } catch (const InvalidVersion&) {
    return std::nullopt;
  }
}

}  // namespace qv_sdk::packaging
