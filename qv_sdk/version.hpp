#pragma once

#include <optional>
#include <string_view>

namespace qv_sdk {

/// The version of everything that ships. What a plug-in is built against is the protocol's own number.
inline constexpr std::string_view VERSION = "6.1.0";
inline constexpr std::string_view RELEASE_DATE = "2026-11-02";

/// The pattern that SemVer 2.0.0 suggests, for plug-ins; digits are ASCII digits. `match_semver` is the same rule.
inline constexpr std::string_view SEMVER =
    R"(^(?P<major>0|[1-9]\d*)\.(?P<minor>0|[1-9]\d*)\.(?P<patch>0|[1-9]\d*))"
    R"((?:-(?P<prerelease>(?:0|[1-9]\d*|\d*[a-zA-Z-][0-9a-zA-Z-]*)(?:\.(?:0|[1-9]\d*|\d*[a-zA-Z-][0-9a-zA-Z-]*))*))?)"
    R"((?:\+(?P<build>[0-9a-zA-Z-]+(?:\.[0-9a-zA-Z-]+)*))?$)";

/// The pieces of a version, as they are written in it. `prerelease` and `build` are empty when it has none.
struct SemVer {
  std::string_view major;
  std::string_view minor;
  std::string_view patch;
  std::string_view prerelease;
  std::string_view build;
};

/// The pieces of `text`, or nothing when it isn't, as a whole, a SemVer 2.0.0 version.
std::optional<SemVer> match_semver(std::string_view text);

}  // namespace qv_sdk
