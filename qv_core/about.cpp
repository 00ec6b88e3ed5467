/*
 * Gathers what is told about the program, from constants of the build and the totals of the
 * installation. The version appears twice: as it is, and as a person would say it.
 */
#include "qv_core/about.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <stdexcept>

#include "qv_core/paths.hpp"
#include "qv_sdk/manners.hpp"
#include "qv_sdk/text/quote.hpp"

namespace qv_core {

using qv_sdk::text::JsonObject;

std::string display_version(std::string_view version) {
  const auto parts = qv_sdk::match_semver(version);
  if (!parts) {
    throw std::invalid_argument("not a version this can spell: " + qv_sdk::text::quote(version));
  }
  std::string spoken = fmt::format("{}.{}", parts->major, parts->minor);
  // A patch of zero is left out: 6.0.0 becomes "6.0", but 6.0.1 stays "6.0.1".
  if (parts->patch != "0") {
    (spoken += '.') += parts->patch;
  }
  if (!parts->prerelease.empty()) {
    // The space is appended before the copy begins, as part of its argument. So "beta.1" is added
    // to "6.0" as " beta 1".
    std::ranges::replace_copy(parts->prerelease, std::back_inserter(spoken += ' '), '.', ' ');
  }
  return spoken;
}

JsonObject about(const Totals& totals) {
  return {
      {"product", PRODUCT_NAME},
      {"version", qv_sdk::VERSION},
      {"version_display", display_version()},
      {"release_date", qv_sdk::RELEASE_DATE},
      {"company", COMPANY},
      {"website", qv_sdk::MAKER_SITE},
      {"installed_at", totals.installed_at},
      {"projects", totals.projects},
      {"downloaded", JsonObject{{"files", totals.files_downloaded}, {"bytes", totals.bytes_downloaded}}},
  };
}

}  // namespace qv_core
