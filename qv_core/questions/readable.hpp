#pragma once

#include <string_view>
#include <vector>

#include "qv_sdk/i18n.hpp"
#include "qv_sdk/manifest/schema.hpp"

/// Reads what it can of a form that comes in a plug-in's answer. A manifest with a fault is refused whole, at its
/// install. Here a person is waiting, and the plug-in may be newer than the core.
namespace qv_core::questions {

/// Returns the sections without those fields that this core can't draw or store.
std::vector<qv_sdk::SettingSection> readable_sections(const qv_sdk::text::Json& schema, std::string_view plugin_id);

/// Returns empty tables if any part can't be read. Otherwise a form would show some captions as words and others as
/// keys.
qv_sdk::i18n::Tables readable_words(qv_sdk::text::Json dictionary, std::string_view plugin_id);

}  // namespace qv_core::questions
