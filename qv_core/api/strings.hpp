#pragma once

#include <string>
#include <string_view>

#include "qv_sdk/i18n.hpp"

namespace qv_sdk {
struct Manifest;
}

/// Translates keys, at the last moment, into the language that a request or a stream asked for. The interface can't do
/// this for plug-ins: one that is installed tomorrow brings its own words.
namespace qv_core::api {

/// The words of the core itself.
extern const qv_sdk::i18n::Dictionary CORE;

/// Returns the text for a key, with its parameters filled in and without the logins in their addresses. Looks in the
/// words of the plug-in and of the SDK, in every locale down to English, and only then in `CORE`. A key without words
/// stands for itself. `manifest` is null if no plug-in is concerned, or if it isn't installed.
std::string render(const qv_sdk::Manifest* manifest, std::string_view key, const qv_sdk::text::JsonObject& params = {},
                   std::string_view locale = qv_sdk::i18n::ENGLISH);

}  // namespace qv_core::api
