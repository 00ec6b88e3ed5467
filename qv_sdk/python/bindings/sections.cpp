/*
 * Offers Python the form sections that the SDK ships, and a function that puts them in the place
 * of references to them. `expanded` works on a JSON copy of the entries and converts the outcome
 * back, so the caller's dicts stay as they were.
 */
#include "qv_sdk/sections.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/json.hpp"

namespace qv_sdk::python {

void fill_sections(py::module_& module) {
  using namespace sections;

  module.attr("USE") = USE;
  module.attr("PREFIX") = PREFIX;
  module.attr("RECOGNISE") = RECOGNISE;
  module.attr("REFRESH") = REFRESH;
  module.attr("KEEP_BOTH") = KEEP_BOTH;
  module.attr("SHIPPED") = mapping_of(shipped());
  error_type<UnknownSection>(module, "UnknownSection", "A schema asks for a section that this SDK doesn't ship.",
                             PyExc_ValueError);
  module.def(
      "expanded", [](const Dicts& entries) -> Dicts { return from_json(expanded(to_json(entries))); },
      py::arg("entries"),
      R"(A new list, with a section of `SHIPPED` in the place of each entry like {"use": "sdk:transfer"}.)");
}

}  // namespace qv_sdk::python
