#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/manifest.hpp"

namespace qv_core::plugins {

/// A required path of the form "{setting:id}" is the value of that setting.
inline constexpr std::string_view SETTING_REFERENCE = "{setting:";

struct Unmet {
  qv_sdk::Predicate predicate;
  std::string detail;  ///< what is missing, in English; why it is needed is for the predicate's label to say
};

/// The requirements that don't hold for a worker of this plug-in, in the manifest's order. `settings` are its
/// installation-wide values by their ids. Nothing is started or imported, but the disk is asked anew each time.
///
/// What hangs on a setting that each project has for itself isn't looked at here, but by the next one.
std::vector<Unmet> evaluate(const qv_sdk::Manifest& manifest, const qv_sdk::text::JsonObject& settings = {});

/// Those requirements that don't hold with a project's own settings.
std::vector<Unmet> evaluate_for_project(const qv_sdk::Manifest& manifest, const qv_sdk::text::JsonObject& settings);

/// The sentence for whoever wants a run all the same.
std::string say_what_is_missing(const qv_sdk::Manifest& manifest, const std::vector<Unmet>& unmet);

}  // namespace qv_core::plugins
