#pragma once

#include <string_view>

#include "qv_sdk/manifest.hpp"

namespace qv_core::api {

class CoreServices;

/// A run as it is published, in the words of one reader: those of its plug-in, and why it went wrong. `manifest` is
/// null when the plug-in is gone.
qv_sdk::text::JsonObject localised_run(const qv_sdk::Manifest* manifest, qv_sdk::text::JsonObject payload,
                                       std::string_view locale);

/// The same, with the plug-in as it is installed now.
qv_sdk::text::JsonObject shown_run(const CoreServices& core, qv_sdk::text::JsonObject payload, std::string_view locale);

}  // namespace qv_core::api
