#pragma once

#include <string_view>

#include "qv_sdk/ask_about.hpp"
#include "qv_sdk/i18n.hpp"
#include "qv_sdk/manifest/schema.hpp"

/// Settings forms as the interface gets them. One component draws them all, so each part has one shape in which every
/// member is always there: what is absent is null, or an empty list.
namespace qv_core::api {

/// The words of whoever declared a form, and the locale of whoever reads it.
struct Words {
  const qv_sdk::i18n::Tables* tables;  ///< null for a form of the core's, whose keys the interface has words for
  std::string_view locale;
};

/// A caption without words is null, or the id of its owner where something must be shown; it is never its key. None of
/// the secrets that are held is in the form: its field says "filled" instead.
qv_sdk::text::JsonObject section_dict(const qv_sdk::SettingSection& section, const Words& words,
                                      const qv_sdk::text::JsonObject& secrets = {});

qv_sdk::text::JsonObject menu_dict(const qv_sdk::Menu& menu, const Words& words);

}  // namespace qv_core::api
