/*
 * Gives Python the lookup of translated texts. `read_tables` turns a dict into the `i18n::Tables`
 * that `resolve` and `text` take as their first argument, while `fill` works on a template alone.
 * `resolve` answers None for a missing text, where `text` falls back on the key, so a caller picks
 * by whether it must notice the gap.
 */
#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/tables.hpp"

namespace qv_sdk::python {

void fill_i18n(py::module_& module) {
  using text::JsonObject;
  // Shared by `resolve` and `text`, so that their defaults can't drift apart.
  const py::arg_v locale = py::arg("locale") = i18n::ENGLISH;

  module.attr("COMMON") = i18n::COMMON.to_dict();  // a copy: changing it changes no lookup
  module.def("read_tables", i18n::read_tables, py::arg("value"),
             "A copy of a dict of locale to key to text, or ValueError for any other shape. None gives an empty one.");
  module.def(
      "resolve",
      [](const i18n::Tables& tables, const Text& key, const Text& wanted) {
        // An empty optional reaches Python as None.
        return std::optional<Text>(i18n::resolve(tables, key, wanted));
      },
      py::arg("tables"), py::arg("key"), locale,
      "The text of a key, or None. Tries the locale, its base and English; in each, `tables` and then `COMMON`.");
  module.def("fill", wrap(i18n::fill), py::arg("template"), py::arg("params"),
             "Puts each parameter in the place of its {name}. A placeholder without one stays as it is.");
  module.def(
      "text",
      [](const i18n::Tables& tables, const Text& key, const std::optional<JsonObject>& params, const Text& wanted) {
        // None and a left-out `params` both become an empty object.
        return Text(i18n::text(tables, key, params.value_or(JsonObject()), wanted));
      },
      py::arg("tables"), py::arg("key"), py::arg("params") = py::none(), locale,
      "Returns the text of a key with its parameters filled in, or the key and its parameters if there is no text.");
}

}  // namespace qv_sdk::python
