#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/settings/checks.hpp"
#include "qv_core/settings/schema.hpp"
#include "qv_core/storage/database.hpp"

namespace qv_core::settings {

/// Returns an owner's stored settings, and the defaults of `fields` where nothing is stored.
Values in_force(storage::Database& core_db, qv_sdk::Sealer& sealer, std::string_view owner,
                std::span<const qv_sdk::SettingField> fields);

/// Returns the values to store for those that were sent, each in its field's own type. Throws SettingsError if one of
/// them is refused. Blocks on the disk, as `validate` does.
qv_sdk::text::JsonObject validated(const OwnedSchema& schema, std::string_view owner,
                                   const qv_sdk::text::JsonObject& sent);

/// Reads and writes the installation-wide settings. Only what a person has changed is stored, so a new default reaches
/// everybody who never touched the setting. Nothing is cached: every call reads the database.
class SettingsStore {
 public:
  SettingsStore(storage::Database& core_db, qv_sdk::Sealer& sealer, SettingsRegistry registry)
      : db_(core_db), sealer_(sealer), registry_(std::move(registry)) {}

  /// The forms by which stored values are read. A stored value outlasts every change of its form.
  SettingsRegistry& registry() { return registry_; }
  const SettingsRegistry& registry() const { return registry_; }

  /// Returns every value in force. A setting without a default is absent until it is set. A setting is null if its row
  /// can't be read: nobody knows what the person chose, so the caller must do what is safe.
  Values all_for(std::string_view owner) const;

  /// Returns those values in force that are on the owner's form.
  Values declared_for(std::string_view owner) const;

  /// Returns the values in force of these keys, secrets included, `with_full_paths`. Leaves out a key whose value is
  /// missing or null.
  qv_sdk::text::JsonObject get(std::string_view owner, const std::vector<std::string>& keys) const;
  qv_sdk::text::Json get(std::string_view owner, std::string_view key) const;

  /// Stores the values that `validated` has returned, in one transaction. Returns the keys whose value in force has
  /// changed.
  Keys set(std::string_view owner, const qv_sdk::text::JsonObject& values);

  /// Resets a setting to its default. Returns false if nothing was stored for it. Throws SettingsError if it isn't on
  /// the owner's form.
  bool reset(std::string_view owner, std::string_view key);

  /// Stores all values as today's forms want them stored: see `resealed`.
  void reseal();

 private:
  storage::Database& db_;
  qv_sdk::Sealer& sealer_;
  SettingsRegistry registry_;
};

}  // namespace qv_core::settings
