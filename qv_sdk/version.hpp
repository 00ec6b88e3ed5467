#pragma once

#include <optional>
#include <string_view>

namespace qv_sdk {

/// The version of everything that ships. Whether a plug-in fits is decided by `PROTOCOL_VERSION` instead.
inline constexpr std::string_view VERSION = "6.1.0";
inline constexpr std::string_view RELEASE_DATE = "2026-11-02";

/// The regular expression that SemVer 2.0.0 suggests, for plug-ins; `\d` must match ASCII digits only. `match_semver`
/// accepts the same texts.
inline constexpr std::string_view SEMVER =
    R"(^(?P<major>0|[1-9]\d*)\.(?P<minor>0|[1-9]\d*)\.(?P<patch>0|[1-9]\d*))"
    R"((?:-(?P<prerelease>(?:0|[1-9]\d*|\d*[a-zA-Z-][0-9a-zA-Z-]*)(?:\.(?:0|[1-9]\d*|\d*[a-zA-Z-][0-9a-zA-Z-]*))*))?)"
    R"((?:\+(?P<build>[0-9a-zA-Z-]+(?:\.[0-9a-zA-Z-]+)*))?$)";

/// The parts of a version, as views of its text. `prerelease` and `build` are empty if it has none.
struct SemVer {
  std::string_view major;
  std::string_view minor;
  std::string_view patch;
  std::string_view prerelease;
  std::string_view build;
};

/// Returns the parts of `text`, or `std::nullopt` if it isn't, as a whole, a SemVer 2.0.0 version.
std::optional<SemVer> match_semver(std::string_view text);

}  // namespace qv_sdk
