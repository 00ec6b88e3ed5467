#include "qv_sdk/transfer/ownership.hpp"

#include <algorithm>
#include <utility>

namespace qv_sdk::transfer {

using text::Json;
using text::JsonArray;
using text::JsonObject;

JsonObject DestinationFacts::to_json() const {
  return {{"is_shared", is_shared},
          {"ignore_case", rules.ignore_case},
          {"dropped", rules.dropped_endings},
          {"mount", mount}};
}

DestinationFacts DestinationFacts::from_json(const Json& form) {
  return {
      .is_shared = is_true(form["is_shared"]),
      .rules = {.ignore_case = is_true(form["ignore_case"]), .dropped_endings = text::text_or_empty(form["dropped"])},
      .mount = text::text_or_empty(form["mount"])};
}

JsonObject NameRequest::to_json() const {
  return {{"key", key},
          {"path", name},
          {"is_there", is_there},
          {"is_whole", is_whole},
          {"evidence", text::text_of(evidence)}};
}

NameRequest NameRequest::from_json(const Json& form) {
  return {.key = text::text_or_empty(form["key"]),
          .name = text::text_or_empty(form["path"]),
          .is_there = is_true(form["is_there"]),
          .is_whole = is_true(form["is_whole"]),
          .evidence = text::member_of<Evidence>(text::to_text(form["evidence"])).value_or(Evidence::NAME)};
}

bool Ownership::knows(const platform::File::Status& file) const {
  return std::ranges::any_of(sizes, [&](std::int64_t size) { return std::cmp_equal(size, file.size); });
}

JsonObject Ownership::to_json() const {
  JsonObject form{{"owner", text::text_of(owner)},
                  {"was_fetched", was_fetched},
                  {"sizes", text::array_of(sizes)},
                  {"has_live_neighbours", has_live_neighbours}};
  if (version) {
    form.set("version", version->to_json());
  }
  if (elsewhere) {
    form.set("elsewhere", JsonObject{{"path", elsewhere->name},
                                     {"size", elsewhere->size},
                                     {"has_same_address", elsewhere->has_same_address}});
  }
  return form;
}

Ownership Ownership::from_json(const Json& form) {
  Ownership ownership{.owner = text::member_of<Owner>(text::to_text(form["owner"])).value_or(Owner::ANOTHER),
                      .was_fetched = is_true(form["was_fetched"]),
                      .version = Version::from_json(form["version"]),
                      .has_live_neighbours = is_true(form["has_live_neighbours"])};
  for (const Json& size : text::or_empty<JsonArray>(form["sizes"])) {
    ownership.sizes.push_back(to_integer(size).value_or(0));
  }
  if (const Json& elsewhere = form["elsewhere"]; !elsewhere.is_null()) {
    ownership.elsewhere = {.name = text::to_text(elsewhere["path"]),
                           .size = to_integer(elsewhere["size"]).value_or(0),
                           .has_same_address = is_true(elsewhere["has_same_address"])};
  }
  return ownership;
}

}  // namespace qv_sdk::transfer
