#include "qv_core/settings/store.hpp"

#include "qv_sdk/text/json_reader.hpp"

namespace qv_core::settings {

qv_sdk::text::Json stored(storage::Database& core_db, std::string_view owner, std::string_view key) {
  const auto text =
      core_db.value<std::optional<std::string>>("SELECT value FROM setting WHERE owner = ? AND key = ?", owner, key);
  return text ? qv_sdk::text::read_json(*text) : nullptr;
}

qv_sdk::text::JsonObject in_force(storage::Database& core_db, std::string_view owner,
                                  std::span<const qv_sdk::SettingField> fields) {
  qv_sdk::text::JsonObject values;
  for (const qv_sdk::SettingField& field : fields) {
    const qv_sdk::text::Json value = stored(core_db, owner, field.id);
    values.set(field.id, value.is_null() ? field.default_value : value);
  }
  return values;
}

}  // namespace qv_core::settings
