#include "qv_sdk/transfer/version.hpp"

namespace qv_sdk::transfer {

using text::Json;
using text::JsonObject;

/// Some sites date each response, so that no date of theirs ever tells anything. A tag that stays the same then does.
void Version::follow(const Version& earlier) {
  other_dates = earlier.other_dates;
  if (earlier.is_certain() && earlier.modified) {
    other_dates.push_back(*earlier.modified);
  } else if (modified == "" && tag && tag == earlier.tag) {
    modified.reset();
  }
}

JsonObject Version::to_json() const {
  JsonObject form;
  form.set_present({{"modified", modified},
                    {"tag", tag},
                    {"size", size},
                    {"other_dates", other_dates.empty() ? Json() : Json(text::array_of(other_dates))}});
  return form;
}

std::optional<Version> Version::from_json(const Json& form) {
  if (form.get_if<JsonObject>() == nullptr) {
    return std::nullopt;
  }
  return Version{.modified = text::optional_text(form["modified"]),
                 .tag = text::optional_text(form["tag"]),
                 .size = to_integer(form["size"]),
                 .other_dates = text::texts_in(form["other_dates"])};
}

}  // namespace qv_sdk::transfer
