#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/settings/checks.hpp"
#include "qv_core/settings/schema.hpp"
#include "qv_core/storage/database.hpp"

namespace qv_core::settings {

/// What is stored of an owner's settings, over the defaults of these fields.
Values in_force(storage::Database& core_db, qv_sdk::Sealer& sealer, std::string_view owner,
                std::span<const qv_sdk::SettingField> fields);

/// The values to store for what was sent, each in its field's own type. One that is refused refuses them all, with
/// SettingsError. Waits for the disk, as `validate` does.
qv_sdk::text::JsonObject validated(const OwnedSchema& schema, std::string_view owner,
                                   const qv_sdk::text::JsonObject& sent);

/// The installation-wide settings. Only what a person has changed is stored, so a new default reaches everybody who
/// never touched the setting. Nothing is kept in memory: every answer is read anew.
class SettingsStore {
 public:
  SettingsStore(storage::Database& core_db, qv_sdk::Sealer& sealer, SettingsRegistry registry)
      : db_(core_db), sealer_(sealer), registry_(std::move(registry)) {}

  /// What is stored outlasts every change of the forms, and is read as the form of today says.
  SettingsRegistry& registry() { return registry_; }
  const SettingsRegistry& registry() const { return registry_; }

  /// Every value in force. A setting that has no default is absent until it is set. One whose row can't be read is
  /// null: nobody knows what the person chose, so whoever needs it does what is safe.
  Values all_for(std::string_view owner) const;

  /// Those of them that are on the owner's form.
  Values declared_for(std::string_view owner) const;

  /// Those of the keys that have a value in force, secrets included. Null counts as none.
  qv_sdk::text::JsonObject get(std::string_view owner, const std::vector<std::string>& keys) const;
  qv_sdk::text::Json get(std::string_view owner, std::string_view key) const;

  /// Stores what `validated` has passed, in one step. Answers with the keys whose value in force has changed.
  Keys set(std::string_view owner, const qv_sdk::text::JsonObject& values);

  /// Goes back to the default. Answers whether anything was stored; throws SettingsError for a key without a field.
  bool reset(std::string_view owner, std::string_view key);

 private:
  storage::Database& db_;
  qv_sdk::Sealer& sealer_;
  SettingsRegistry registry_;
};

}  // namespace qv_core::settings
