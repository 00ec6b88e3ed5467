#include "qv_core/settings/schema.hpp"

#include <algorithm>

#include "qv_core/settings/core_sections.hpp"
#include "qv_sdk/transfer/settings.hpp"

namespace qv_core::settings {

using qv_sdk::SettingField;
using qv_sdk::SettingSection;

const SettingField* OwnedSchema::field_of(std::string_view key) const {
  const auto field = std::ranges::find(fields, key, &SettingField::id);
  return field == fields.end() ? nullptr : &*field;
}

void SettingsRegistry::declare(std::string owner, std::vector<SettingSection> sections) {
  if (!sections.empty()) {
    std::vector<SettingField> fields = fields_of(sections);
    schemas_[std::move(owner)] = {std::move(sections), std::move(fields)};
  }
}

void SettingsRegistry::add_manifest(const qv_sdk::Manifest& manifest) {
  declare(qv_sdk::messages::plugin_address(manifest.id), manifest.global_settings);
}

const OwnedSchema& SettingsRegistry::schema_of(std::string_view owner) const {
  static const OwnedSchema none;
  const auto declared = schemas_.find(owner);
  return declared == schemas_.end() ? none : declared->second;
}

SettingsRegistry built_in_registry(const std::string& downloads_default) {
  std::vector<SettingSection> core = core_sections();
  for (SettingSection& section : core) {
    for (SettingField& field : section.fields) {
      if (field.id == DOWNLOADS_DIR) {
        // A person who picks this very folder then stores nothing, and so follows the default when it changes.
        field.default_value = downloads_default;
      }
    }
  }
  SettingsRegistry registry;
  registry.declare(std::string(CORE), std::move(core));
  registry.declare(qv_sdk::messages::handler_address(HTTP), qv_sdk::transfer::http_settings());
  return registry;
}

}  // namespace qv_core::settings
