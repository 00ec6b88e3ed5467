/*
 * Reads and writes JSON kept in text columns, and turns a value that can't be read into a logged
 * warning and a null.
 */
#include "qv_core/storage/stored_json.hpp"

#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace qv_core::storage {
namespace {

using namespace qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.storage");

}  // namespace

Json read_stored(const Row& row, std::string_view column, std::string_view owner) {
  try {
    // NULL gives an empty optional, and so a null without a warning. The catch below also gets a
    // wrong column name, since `DatabaseError` is a `std::runtime_error`.
    const auto text = row.get<std::optional<std::string_view>>(column);
    return text ? read_json(*text) : nullptr;
  } catch (const std::runtime_error& error) {  // the column holds no text, or no JSON
    LOG.warning("{} of {} can't be read: {}", column, owner, error.what());
    return nullptr;
  }
}

JsonObject read_stored_object(const Row& row, std::string_view column, std::string_view owner) {
  return or_empty<JsonObject>(read_stored(row, column, owner));
}

std::string stored_text(const Json& value) { return write_json(value, SPACED_ASCII); }

}  // namespace qv_core::storage
