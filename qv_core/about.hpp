#pragma once

#include <string>
#include <string_view>

#include "qv_core/lifetime.hpp"
#include "qv_sdk/text/json.hpp"
#include "qv_sdk/version.hpp"

namespace qv_core {

inline constexpr std::string_view COMPANY = "Baltrine Software";

/// Returns a version as a person says it: "6.0 beta 1" for 6.0.0-beta.1. Throws std::invalid_argument unless it is
/// SemVer.
std::string display_version(std::string_view version = qv_sdk::VERSION);

/// Returns what the About window shows of this build and of this installation.
qv_sdk::text::JsonObject about(const Totals& totals);

}  // namespace qv_core
