#pragma once

#include <string_view>

#include "qv_sdk/manifest.hpp"

namespace qv_core::api {

class CoreServices;

/// Returns a run's published `payload` with texts for a reader: the labels of the plug-in's own rows, and why the run
/// failed. `manifest` is null if the plug-in isn't installed any more.
qv_sdk::text::JsonObject localised_run(const qv_sdk::Manifest* manifest, qv_sdk::text::JsonObject payload,
                                       std::string_view locale);

/// Like `localised_run`, with the manifest of the run's plug-in as it is installed now.
qv_sdk::text::JsonObject shown_run(const CoreServices& core, qv_sdk::text::JsonObject payload, std::string_view locale);

}  // namespace qv_core::api
