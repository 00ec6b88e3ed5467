/*
 * Stores the fields that a source gives for a file as one JSON text, within limits on their number
 * and size, and reads them back with the number of those left out. Each field is measured by
 * itself and taken in order if it still fits, so one bad field doesn't cost the others.
 */
#include "qv_core/run/item_meta.hpp"

#include "qv_core/storage/stored_json.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace qv_core::run {
namespace {

using namespace qv_sdk::text;

/// Returns how many bytes an object with this field alone takes, or `std::nullopt` if it can't be written as JSON.
std::optional<std::size_t> size_alone(const JsonMember& field) {
  try {
    // Each field is measured with braces of its own. They make up for the separator between
    // fields, as long as that takes no more than two bytes.
    return write_json(JsonObject{{field.name, field.value}}, SPACED).size();
  } catch (const JsonError&) {
    return std::nullopt;
  }
}

}  // namespace

void store_meta(storage::Database& project_db, std::string_view key, const Json& meta) {
  const auto* const fields = meta.get_if<JsonObject>();
  if (fields == nullptr) {
    return;
  }
  std::vector<JsonMember> kept;
  std::size_t used = 2;  // the braces
  for (const JsonMember& field : *fields) {
    // Once 64 fields are kept, the rest aren't even measured. A field that is too long doesn't end
    // the loop: with 8000 bytes used, one of 300 is left out, but a later one of 100 still fits.
    const auto size = kept.size() < META_FIELD_LIMIT ? size_alone(field) : std::nullopt;
    if (size && used + *size <= META_BYTE_LIMIT) {
      used += *size;
      kept.push_back(field);
    }
  }
  if (kept.empty()) {
    return;
  }
  // Counts what was left out for any reason: too many, too long or not writable. Of 70 short
  // fields, 64 are kept and 6 dropped.
  const std::size_t dropped = fields->size() - kept.size();
  project_db.execute(
      "INSERT INTO item_meta (key, fields, dropped) VALUES (?,?,?) "
      "ON CONFLICT(key) DO UPDATE SET fields = excluded.fields, dropped = excluded.dropped",
      key, write_json(JsonObject(std::move(kept)), SPACED), dropped);
}

std::optional<JsonObject> meta_of(storage::Database& project_db, std::string_view plugin_id, std::string_view key) {
  for (const storage::Row& row :
       project_db.query("SELECT fields, dropped FROM item_meta JOIN item USING (key) WHERE key = ? AND plugin_id = ?",
                        key, plugin_id)) {
    Json fields = read_stored(row, "fields", "a file's metadata");
    if (fields.is<JsonObject>()) {
      return JsonObject{{"fields", std::move(fields)}, {"dropped", row.get<std::int64_t>("dropped")}};
    }
  }
  return std::nullopt;
}

}  // namespace qv_core::run
