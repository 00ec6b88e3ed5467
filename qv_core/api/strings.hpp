#pragma once

#include <string>
#include <string_view>

#include "qv_sdk/i18n.hpp"

namespace qv_sdk {
struct Manifest;
}

/// Keys become words here, at the last moment, in the locale that a request or a stream asked for. The interface holds
/// no plug-in's words: one that is installed tomorrow brings its own.
namespace qv_core::api {

/// For what the core itself writes.
extern const qv_sdk::i18n::Dictionary CORE;

/// Asks the plug-in and the SDK in every locale down to English, and only then `CORE`. A key that nobody has words for
/// stands for itself. `manifest` is null when no plug-in is concerned, or it isn't installed.
std::string render(const qv_sdk::Manifest* manifest, std::string_view key, const qv_sdk::text::JsonObject& params = {},
                   std::string_view locale = qv_sdk::i18n::ENGLISH);

}  // namespace qv_core::api
