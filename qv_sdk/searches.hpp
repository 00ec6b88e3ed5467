#pragma once

#include <optional>
#include <vector>

#include "qv_sdk/text/json.hpp"

/// The sites that a plug-in offers to a person who has only a phrase to search for. An offer has the address of a
/// landing page. It has no template for queries, which would break when the site changes its own. Members hold what the
/// plug-in passed, unchecked.
namespace qv_sdk {

/// Where the address of a site's results has the phrase, if not in its query.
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
