/*
 * Turns the C++ description of a question to a person into Python classes and into plain dicts. An
 * AskAbout holds sections and may hold a Menu, whose options are Offers, and each of the three
 * turns itself into a dict with `to_dict`. The `dump_` functions do the same for classes that
 * belong to the manifest module, and `read_menu` goes the other way, from a dict to a Menu.
 */
#include "qv_sdk/ask_about.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/record.hpp"
#include "qv_sdk/python/tables.hpp"

namespace qv_sdk::python {

void fill_ask_about(py::module_& module) {
  // Has to come before the definitions below: pybind11 writes a function's signature when it is
  // defined, and a class that isn't registered by then appears there under its C++ name.
  py::module_::import("qv_sdk.manifest");  // for the classes of sections

  constexpr const char* TO_DICT = "Returns the dict that is sent to the core.";
  record<Offer>(module, "Offer", "One candidate on a Menu.",
                {{"id", &Offer::id, "what the menu's field is set to when it is picked"},
                 {"label", &Offer::label, "the key of its caption", OPTIONAL},
                 {"help", &Offer::help, "the key of a sentence that explains it", OPTIONAL}})
      .def("to_dict", &Offer::to_dict, TO_DICT);
  record<Menu>(module, "Menu", "Candidates that a person picks from before there is a form.",
               {{"section", &Menu::section, "the id of the section that takes the pick"},
                {"field", &Menu::field, "the id of its field that does"},
                {"options", &Menu::options, "Offers, in the order in which they are shown", OPTIONAL}})
      .def("to_dict", &Menu::to_dict, TO_DICT);
  record<Answer<AskAbout>>(module, "AskAbout", "What to ask a person about one address.",
                           {{"url", &AskAbout::url, "the address"},
                            {"sections", &AskAbout::sections, "SettingSections, in the form's order", OPTIONAL},
                            {"menu", &AskAbout::menu, "a Menu that comes first", OPTIONAL},
                            {"i18n", &AskAbout::i18n, "the words for their keys, by locale and then by key", OPTIONAL}})
      .def("to_dict", &AskAbout::to_dict, TO_DICT);

  module.def("read_menu", read_menu, py::arg("raw"),
             "Returns the Menu of a dict that `Menu.to_dict` has made, or None if it is malformed or has no options.");
  module.def("dump_section", dump_section, py::arg("section"),
             "Returns a SettingSection as a dict, in the form that `qv_sdk.manifest.parse_sections` reads.");
  // Not a full copy: a field that is read back from this dict has lost the settings named below.
  module.def("dump_field", dump_field, py::arg("field"),
             "Returns a SettingField as a dict, in the form used in a manifest.\n"
             "Leaves out its `level`, `apply`, `wizard`, `measures` and `remember`.");
  module.def("dump_subject", dump_subject, py::arg("subject"),
             "Returns a RuleSubject as a dict, in the form used in a manifest.");
}

}  // namespace qv_sdk::python
