#include "qv_core/settings/store.hpp"

#include <fmt/core.h>

#include "qv_core/storage/stored_json.hpp"
#include "qv_sdk/text/quote.hpp"

namespace qv_core::settings {
namespace {

namespace text = qv_sdk::text;
using qv_sdk::Sealer;
using qv_sdk::SettingField;
using text::Json;
using text::JsonObject;

const SettingField& require_field(const OwnedSchema& schema, std::string_view owner, std::string_view key) {
  const SettingField* const field = schema.field_of(key);
  if (field == nullptr) {
    throw SettingsError(fmt::format("{} has no setting named {}", owner, text::quote(key)));
  }
  return *field;
}

JsonObject stored_values(storage::Database& core_db, std::string_view owner) {
  JsonObject values;
  for (const storage::Row& row : core_db.query("SELECT key, value FROM setting WHERE owner = ?", owner)) {
    const auto key = row.get<std::string>("key");
    values.set(key, storage::read_stored(row, "value", key));
  }
  return values;
}

}  // namespace

Values in_force(storage::Database& core_db, Sealer& sealer, std::string_view owner,
                std::span<const SettingField> fields) {
  const Secrecy secrecy = secrecy_of(fields);
  Values values = unsealed(defaults_of(fields), secrecy, sealer);
  values.update(unsealed(stored_values(core_db, owner), secrecy, sealer));
  return values;
}

JsonObject validated(const OwnedSchema& schema, std::string_view owner, const JsonObject& sent) {
  JsonObject values;
  for (const auto& [key, value] : sent) {
    values.set(key, validate(require_field(schema, owner, key), value));
  }
  return values;
}

Values SettingsStore::all_for(std::string_view owner) const {
  return in_force(db_, sealer_, owner, registry_.schema_of(owner).fields);
}

Values SettingsStore::declared_for(std::string_view owner) const {
  const Values all = all_for(owner);
  Values declared;
  for (const SettingField& field : registry_.schema_of(owner).fields) {
    const auto kind = field.is_secret() ? &Values::secret : &Values::open;
    if (const Json* const value = (all.*kind).find(field.id)) {
      (declared.*kind).set(field.id, *value);
    }
  }
  return declared;
}

JsonObject SettingsStore::get(std::string_view owner, const std::vector<std::string>& keys) const {
  const JsonObject all = with_full_paths(all_for(owner).combined(), registry_.schema_of(owner).fields);
  JsonObject requested;
  for (const std::string& key : keys) {
    requested.set_present({{key, all[key]}});
  }
  return requested;
}

Json SettingsStore::get(std::string_view owner, std::string_view key) const {
  return get(owner, std::vector{std::string(key)}).move_out(key);
}

Keys SettingsStore::set(std::string_view owner, const JsonObject& values) {
  const OwnedSchema& schema = registry_.schema_of(owner);
  const JsonObject previous = all_for(owner).combined();
  const JsonObject to_store = sealed(values, secrecy_of(schema.fields), sealer_);
  Keys changed;
  db_.transaction([&] {
    for (const auto& [key, value] : values) {
      if (previous.contains(key) && equal_by_value(previous[key], value)) {
        continue;
      }
      changed.insert(key);
      if (is_default(require_field(schema, owner, key), value)) {
        db_.execute("DELETE FROM setting WHERE owner = ? AND key = ?", owner, key);
      } else {
        db_.execute(
            "INSERT INTO setting (owner, key, value) VALUES (?, ?, ?) "
            "ON CONFLICT (owner, key) DO UPDATE SET value = excluded.value",
            owner, key, storage::stored_text(to_store[key]));
      }
    }
  });
  return changed;
}

bool SettingsStore::reset(std::string_view owner, std::string_view key) {
  require_field(registry_.schema_of(owner), owner, key);
  return db_.execute("DELETE FROM setting WHERE owner = ? AND key = ?", owner, key) > 0;
}

void SettingsStore::reseal() {
  db_.transaction([&] {
    for (const auto& [owner, schema] : registry_.schemas()) {
      const JsonObject stored = stored_values(db_, owner);
      for (const auto& [key, value] : resealed(stored, secrecy_of(schema.fields), sealer_)) {
        if (value != stored[key] && !stored[key].is_null()) {  // null stands for a row that can't be read
          db_.execute("UPDATE setting SET value = ? WHERE owner = ? AND key = ?", storage::stored_text(value), owner,
                      key);
        }
      }
    }
  });
}

}  // namespace qv_core::settings
