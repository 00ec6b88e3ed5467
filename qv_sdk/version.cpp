/*
 * Splits a SemVer text into views of its parts by cutting at its separators, without a regular
 * expression. The static assertions put VERSION and RELEASE_DATE through the same kind of checks
 * while compiling, so the helpers must stay constexpr.
 */
#include "qv_sdk/version.hpp"

#include <algorithm>
#include <chrono>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_sdk {
namespace {

constexpr bool is_identifier_character(char c) { return text::is_digit(c) || text::is_letter(c) || c == '-'; }

constexpr bool is_number(std::string_view text) {
  return text::is_digits(text) && (text == "0" || text.front() != '0');
}
constexpr bool is_build_identifier(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, is_identifier_character);
}
// Digits alone must not begin with a needless zero: "0", "10" and "rc01" pass, but "01" doesn't.
// In a build, "01" is allowed.
constexpr bool is_prerelease_identifier(std::string_view text) {
  return is_build_identifier(text) && (is_number(text) || !text::is_digits(text));
}

constexpr std::optional<SemVer> match(std::string_view text) {
  SemVer version;
  // The build is cut off first, since it may contain dashes: "1.0.0+a-b" has the build "a-b" and
  // no pre-release.
  if (const std::size_t plus = text.find('+'); plus != std::string_view::npos) {
    version.build = text.substr(plus + 1);
    text = text.substr(0, plus);
    if (!std::ranges::all_of(text::split(version.build, "."), is_build_identifier)) {
      return std::nullopt;
    }
  }
  // Only the first dash separates, so "1.0.0-a-b" has the pre-release "a-b".
  if (const std::size_t dash = text.find('-'); dash != std::string_view::npos) {
    version.prerelease = text.substr(dash + 1);
    text = text.substr(0, dash);
    if (!std::ranges::all_of(text::split(version.prerelease, "."), is_prerelease_identifier)) {
      return std::nullopt;
    }
  }
  const auto numbers = text::split(text, ".");
  if (numbers.size() != 3 || !std::ranges::all_of(numbers, is_number)) {
    return std::nullopt;
  }
  version.major = numbers[0];
  version.minor = numbers[1];
  version.patch = numbers[2];
  return version;
}

constexpr bool is_calendar_date(std::string_view text) {
  const auto parts = text::split(text, "-");
  // The order guards the dereferences: small_number is read only once all parts are known to be
  // digits. A total of 10 less two dashes, four and two digits leaves two for the day. ok() then
  // refuses dates such as 2026-02-30.
  return text.size() == 10 && parts.size() == 3 && parts[0].size() == 4 && parts[1].size() == 2 &&
         std::ranges::all_of(parts, text::is_digits) &&
         std::chrono::year_month_day(std::chrono::year(*text::small_number(parts[0])),
                                     std::chrono::month(static_cast<unsigned>(*text::small_number(parts[1]))),
                                     std::chrono::day(static_cast<unsigned>(*text::small_number(parts[2]))))
             .ok();
}

static_assert(match(VERSION), "VERSION must be a SemVer 2.0.0 version (semver.org)");
static_assert(is_calendar_date(RELEASE_DATE), "RELEASE_DATE must be a date written YYYY-MM-DD");

}  // namespace

std::optional<SemVer> match_semver(std::string_view text) { return match(text); }

}  // namespace qv_sdk
