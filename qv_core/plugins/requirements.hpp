#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/manifest.hpp"

namespace qv_core::plugins {

/// A required path of the form "{setting:id}" stands for the value of that setting.
inline constexpr std::string_view SETTING_REFERENCE = "{setting:";

struct Unmet {
  qv_sdk::Predicate predicate;
  std::string detail;  ///< what is missing, in English; the predicate's label says why it is needed
};

/// Returns the requirements that don't hold for a worker of this plug-in, in the manifest's order. `settings` are its
/// installation-wide values by their ids. Starts and imports nothing, but looks at the disk each time.
///
/// Skips requirements on a setting that each project has for itself: `evaluate_for_project` checks those.
std::vector<Unmet> evaluate(const qv_sdk::Manifest& manifest, const qv_sdk::text::JsonObject& settings = {});

/// Like `evaluate`, for the requirements that it skips. `settings` are the project's.
std::vector<Unmet> evaluate_for_project(const qv_sdk::Manifest& manifest, const qv_sdk::text::JsonObject& settings);

/// Returns the sentence with which a run of this plug-in is refused.
std::string missing_message(const qv_sdk::Manifest& manifest, const std::vector<Unmet>& unmet);

}  // namespace qv_core::plugins
