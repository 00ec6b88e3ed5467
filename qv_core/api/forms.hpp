#pragma once

#include <string_view>

#include "qv_sdk/ask_about.hpp"
#include "qv_sdk/i18n.hpp"
#include "qv_sdk/manifest/schema.hpp"

/// Settings forms as JSON for the interface. One component draws them all, so every member is always present: an absent
/// value is null or an empty list.
namespace qv_core::api {

/// How the keys of a form are translated.
struct Translations {
  const qv_sdk::i18n::Tables* tables;  ///< null for the core's own forms, whose keys the interface translates
  std::string_view locale;
};

/// Returns a section with its fields. If the plug-in has no translation for a caption, that is null, or the id where
/// something must be shown. Only the label of an option then stays as its author has written it. `secrets` are the
/// secret values that are stored: the form contains none of them, and only marks their fields as "filled".
qv_sdk::text::JsonObject section_dict(const qv_sdk::SettingSection& section, const Translations& words,
                                      const qv_sdk::text::JsonObject& secrets = {});

qv_sdk::text::JsonObject menu_dict(const qv_sdk::Menu& menu, const Translations& words);

}  // namespace qv_core::api
