/*
 * Builds the JSON for a plug-in's search offers from the inside out: the list calls each offer,
 * which calls its phrase.
 */
#include "qv_sdk/searches.hpp"

namespace qv_sdk {

text::JsonObject Phrase::to_dict() const { return {{"pattern", pattern}, {"space", space}}; }

text::JsonObject SearchOffer::to_dict() const {
  text::JsonObject json{{"id", id}, {"home", home}, {"label", label}};
  // Without a phrase, the key is absent, not null.
  if (phrase) {
    json.set("phrase", phrase->to_dict());
  }
  if (is_true(catalog_entry)) {
    json.set("catalog_entry", catalog_entry);
  }
  return json;
}

text::JsonObject Searches::to_dict() const {
  return {{"searches", text::array_of(offers, &SearchOffer::to_dict)}, {"i18n", i18n}};
}

}  // namespace qv_sdk
