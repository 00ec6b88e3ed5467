#pragma once

#include <optional>
#include <vector>

#include "qv_sdk/text/json.hpp"

/// The sites that a plug-in can put a person in front of who has only a word. What travels is a landing page and no
/// template for a query, which would break when the site changes its own. Values are taken as they come.
namespace qv_sdk {

/// Where the address of a site's results holds the phrase, if not in the query.
struct Phrase {
  text::Json pattern{};
  text::Json space = "";

  text::JsonObject to_dict() const;
};

/// One tile of the search dialog: a site where a person can type a phrase.
struct SearchOffer {
  text::Json id{};
  text::Json home{};
  text::Json label = "";
  std::optional<Phrase> phrase{};
  text::Json catalog_entry = "";

  text::JsonObject to_dict() const;
};

struct Searches {
  std::vector<SearchOffer> offers{};
  text::JsonObject i18n{};

  text::JsonObject to_dict() const;
};

}  // namespace qv_sdk
