#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/settings/values.hpp"
#include "qv_sdk/manifest.hpp"
#include "qv_sdk/messages.hpp"

/// Which settings an installation has, and whose each of them is. An owner declares its whole form at once, so nobody
/// can put a field into another's. Owners come, and change their forms, while the core runs. None leaves before the
/// next start: a plug-in whose manifest doesn't load for the moment keeps its last form.
namespace qv_core::settings {

/// The owner of the core's own settings. Any other is a handler's address or a plug-in's.
inline constexpr std::string_view CORE = qv_sdk::messages::CORE;
inline constexpr std::string_view HTTP = "http";  ///< the scheme of the one built-in handler

/// One owner's form.
struct OwnedSchema {
  std::vector<qv_sdk::SettingSection> sections;
  std::vector<qv_sdk::SettingField> fields;  ///< of all the sections

  const qv_sdk::SettingField* field_of(std::string_view key) const;
};

class SettingsRegistry {
 public:
  /// Replaces what the owner has declared before. A form without sections declares nothing.
  void declare(std::string owner, std::vector<qv_sdk::SettingSection> sections);

  /// Declares a plug-in's installation-wide settings, as `declare` does.
  void add_manifest(const qv_sdk::Manifest& manifest);

  /// An owner that has declared nothing has an empty form. The reference is valid until the owner declares another
  /// one, so whoever awaits anything meanwhile takes a copy.
  const OwnedSchema& schema_of(std::string_view owner) const;

  const std::map<std::string, OwnedSchema, std::less<>>& schemas() const { return schemas_; }

 private:
  std::map<std::string, OwnedSchema, std::less<>> schemas_;
};

/// What needs no plug-in: the core's own settings, with this folder as the default for downloads, and the handler's.
SettingsRegistry built_in_registry(const std::string& downloads_default);

}  // namespace qv_core::settings
