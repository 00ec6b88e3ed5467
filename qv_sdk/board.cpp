/*
 * Holds a plug-in's progress rows under a mutex and renders them as JSON. `Board::set` stores a
 * row unchecked, so its caller validates it first; `Board::update` validates the changed row
 * itself. `Row::to_row` is the form used both for the trial encoding in `check` and for
 * `snapshot`, so what was checked is what gets sent.
 */
#include "qv_sdk/board.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <cmath>

#include "qv_sdk/messages.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_sdk {
namespace {

using text::Json;
using text::JsonArray;
using text::JsonObject;
using text::quote;

// Works on its own copy, so an exception leaves the caller's row untouched. "label" and "unit"
// must be texts, while the other three take any JSON value.
Row with_changes(Row row, const JsonObject& changes) {
  for (const auto& [name, member] : {std::pair("label", &Row::label), std::pair("unit", &Row::unit)}) {
    if (const Json* const value = changes.find(name)) {
      if (!value->is<std::string>()) {
        throw BoardError(fmt::format("row {}: {} must be a text, got {}", quote(row.id), name, repr(*value)));
      }
      row.*member = value->as<std::string>();
    }
  }
  for (const auto& [name, member] :
       {std::pair("value", &Row::value), std::pair("max", &Row::max), std::pair("params", &Row::params)}) {
    if (const Json* const value = changes.find(name)) {
      // Null is a change like any other: {"max": null} takes away the total.
      row.*member = *value;
    }
  }
  // Checked once, after all changes, so only the finished row has to be valid.
  row.check();
  return row;
}

}  // namespace

void Row::check() const {
  if (text::is_blank(id)) {
    throw BoardError("row id must not be empty — it is what keeps the row still between ticks");
  }
  if (text::is_blank(label)) {
    throw BoardError(fmt::format("row {}: label must be an i18n key, not empty", quote(id)));
  }
  if (std::ranges::find(UNITS, unit) == UNITS.end()) {
    throw BoardError(
        fmt::format("row {}: unit must be one of {}, got {}", quote(id), repr(text::array_of(UNITS)), quote(unit)));
  }
  try {
    // A trial run whose result is thrown away. It finds a value that can't be encoded while the
    // row's id is still known for the error message.
    encode_plugin_value(messages::progress({to_row()}));
  } catch (const std::invalid_argument& error) {
    throw BoardError(fmt::format("row {} can't be sent: {}", quote(id), error.what()));
  }
}

JsonObject Row::to_row() const {
  JsonObject json{{"id", id}, {"label", label}, {"value", with_finite_numbers(value)}, {"unit", unit}};
  // Tests `max` before it is cleaned, so an infinite one is sent as "max": null instead of being
  // left out.
  if (!max.is_null()) {
    json.set("max", with_finite_numbers(max));
  }
  if (is_true(params)) {
    json.set("params", with_finite_numbers(params));
  }
  return json;
}

void Board::set(Row row) {
  // Copied first, because `row` is moved from in the same call that needs its id.
  const std::string id = row.id;
  const std::lock_guard lock(mutex_);
  rows_.set(id, std::move(row));
}

void Board::update(std::string_view row_id, const JsonObject& changes) {
  // Held until the changed row is stored, so that no other thread can remove or replace the row
  // that `row` points to.
  const std::lock_guard lock(mutex_);
  Row* const row = rows_.find(row_id);
  if (row == nullptr) {
    throw BoardError(fmt::format("no row {} to update", quote(row_id)));
  }
  *row = with_changes(*row, changes);
}

void Board::remove(std::string_view row_id) {
  const std::lock_guard lock(mutex_);
  rows_.erase(row_id);
}

void Board::clear() {
  const std::lock_guard lock(mutex_);
  rows_.clear();
}

JsonArray Board::snapshot() const {
  // The rows are converted under the lock, so the result shows one moment and shares nothing that
  // needs the lock later.
  const std::lock_guard lock(mutex_);
  return text::array_of(rows_, [](const auto& entry) { return entry.second.to_row(); });
}

std::size_t Board::size() const {
  const std::lock_guard lock(mutex_);
  return rows_.size();
}

// Builds a new value by calling itself for each element and member: {"a": [1.5, NaN]} becomes
// {"a": [1.5, null]}. Only doubles are tested, so whole numbers and texts come back unchanged.
Json with_finite_numbers(const Json& value) {
  if (const auto* const elements = value.get_if<JsonArray>()) {
    return text::array_of(*elements, with_finite_numbers);
  }
  if (const auto* const object = value.get_if<JsonObject>()) {
    return text::object_of(*object, [](const auto&, const Json& member) { return with_finite_numbers(member); });
  }
  return value.is<double>() && !std::isfinite(value.as<double>()) ? Json() : value;
}

}  // namespace qv_sdk
