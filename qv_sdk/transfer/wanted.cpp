/*
 * Turns a wanted file into compact JSON text and back, leaving out the fields that still have
 * their default value.
 */
#include "qv_sdk/transfer/wanted.hpp"

#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace qv_sdk::transfer {

using text::JsonArray;
using text::JsonObject;

std::string Wanted::to_text() const {
  JsonObject form{{"item", item}};
  if (!fallbacks.empty()) {
    form.set("fallbacks", text::array_of(fallbacks));
  }
  if (!known.empty()) {
    form.set("known", known);
  }
  // The 1 is left out, since from_text reads a missing number as 1. Every higher number is
  // written, so it survives the round trip.
  if (number > 1) {
    form.set("number", number);
  }
  return text::write_json(form, text::COMPACT);
}

Wanted Wanted::from_text(std::string_view text) {
  auto form = text::or_empty<JsonObject>(text::read_json(text));
  return {.item = text::or_empty<JsonObject>(form.move_out("item")),
          .fallbacks = text::texts_in(form["fallbacks"]),
          .known = text::or_empty<JsonObject>(form.move_out("known")),
          .number = to_integer(form["number"]).value_or(1)};
}

}  // namespace qv_sdk::transfer
