/*
 * Registers the answer to the question which sites a person can search: `Searches` holds the
 * offers and the words for their labels, and an offer may hold a `Phrase` that finds the search
 * text in an address. They are registered from the inside out, and each has a `to_dict`.
 */
#include "qv_sdk/searches.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/json.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {

void fill_searches(py::module_& module) {
  constexpr const char* TO_DICT = "Returns the dict that is sent to the core.";
  // If `space` is "+", for instance, then "red+shoes" in an address stands for the phrase "red
  // shoes".
  record<Phrase>(module, "Phrase", "Where a site's results have the phrase in their address, if not in its query.",
                 {{"pattern", "str", &Phrase::pattern, "a regular expression that finds it, in the browser's dialect"},
                  {"space", "str", &Phrase::space, "what the site writes there for a blank", OPTIONAL}})
      .def("to_dict", &Phrase::to_dict, TO_DICT);
  // `label` is a key and not the text itself: for the label "shop", the English caption is at
  // `i18n["en"]["shop"]` of the Searches that holds the offer.
  record<SearchOffer>(
      module, "SearchOffer", "One tile of the search dialog: a site where a person can type a phrase.",
      {{"id", "str", &SearchOffer::id, "never changes, since a person's last choice is remembered by it"},
       {"home", "str", &SearchOffer::home, "the address of the page with the site's search box"},
       {"label", "str", &SearchOffer::label, "the key of its caption in `Searches.i18n`", OPTIONAL},
       {"phrase", &SearchOffer::phrase, "a Phrase, by which the project gets its name", OPTIONAL},
       {"catalog_entry", "str", &SearchOffer::catalog_entry, "the id of the catalogue's recipe behind it", OPTIONAL}})
      .def("to_dict", &SearchOffer::to_dict, TO_DICT);
  // The class that Python sees is Answer<Searches>, while the table points at members of Searches.
  // That works because a pointer to a member of a base class also fits the class derived from it.
  record<Answer<Searches>>(
      module, "Searches", "The answer of `Plugin.searches`.",
      {{"offers", &Searches::offers, "SearchOffers, in the order in which they are shown", OPTIONAL},
       {"i18n", "dict[str, dict[str, str]]", &Searches::i18n, "the words for their labels, by locale and then by key",
        OPTIONAL}})
      .def("to_dict", &Searches::to_dict, TO_DICT);
}

}  // namespace qv_sdk::python
