#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/settings/values.hpp"
#include "qv_sdk/manifest.hpp"
#include "qv_sdk/messages.hpp"

/// Which installation-wide settings there are, and who owns each of them. An owner declares its whole form at once, so
/// nobody can add a field to another's. Owners may be added, and may change their forms, while the core runs. None is
/// removed before the next start: a plug-in whose manifest doesn't load for the moment keeps its last form.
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
  /// Replaces the owner's form. Does nothing if `sections` is empty.
  void declare(std::string owner, std::vector<qv_sdk::SettingSection> sections);

  /// Declares a plug-in's installation-wide settings, as `declare` does.
  void add_manifest(const qv_sdk::Manifest& manifest);

  /// Returns the owner's form, which is empty if it has declared none. The next `declare` for this owner overwrites the
  /// form and invalidates pointers into it, so take a copy if you await anything meanwhile.
  const OwnedSchema& schema_of(std::string_view owner) const;

  const std::map<std::string, OwnedSchema, std::less<>>& schemas() const { return schemas_; }

 private:
  std::map<std::string, OwnedSchema, std::less<>> schemas_;
};

/// Returns a registry with the settings that need no plug-in: the core's own, with `downloads_default` as the default
/// folder for downloads, and those of the HTTP handler.
SettingsRegistry built_in_registry(const std::string& downloads_default);

}  // namespace qv_core::settings
