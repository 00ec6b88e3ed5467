/*
 * Gives Python the comparison of package names, versions and requirements, and the line with which
 * a refused version is reported to the core. A Requirement is parsed once, when it is constructed.
 * It then answers two separate questions: `applies` tells whether the requirement counts here at
 * all, and `accepts` whether a version satisfies it.
 */
#include <algorithm>
#include <optional>

#include "qv_sdk/packaging/name.hpp"
#include "qv_sdk/packaging/requirement.hpp"
#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/convert.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace qv_sdk::python {
namespace {

using packaging::Requirement;
using packaging::Version;

// Compares parsed versions and not texts. Either text can raise the error, as both are parsed
// first.
bool same_version(const Text& one, const Text& other) { return Version(one) == Version(other); }

// Leaves `other` out of the line when there is none, rather than writing a null. A reader has to
// test for the key.
Text refusal_line(const Text& kind, const Text& reason, const std::optional<Text>& other) {
  text::JsonObject line{{"kind", kind}, {"reason", reason}};
  if (other) {
    line.set("other", *other);
  }
  return write_json(line, text::SPACED_ASCII);
}

// Asks first without an extra, then with one extra at a time until one fits. For "name>=1.2; extra
// == 'socks'" the first question fails, so ["socks"] gives true and an empty list gives false.
bool applies(const Requirement& requirement, const std::vector<Text>& extras) {
  return requirement.applies() ||
         std::ranges::any_of(extras, [&](const Text& extra) { return requirement.applies(extra); });
}

}  // namespace

void fill_packaging(py::module_& module) {
  module.def("refusal_line", refusal_line, py::arg("kind"), py::arg("reason"), py::arg("other") = py::none(),
             "What the core reads of a version that will not do, and of the package that it doesn't get along with. An "
             "engine may have replaced Python's `json`.");
  module.def(
      "canonical", [](const Text& name) { return Text(packaging::canonical_package(name)); }, py::arg("name"),
      "The one form of a package's name in which two can be compared.");
  module.def("same_version", same_version, py::arg("one"), py::arg("other"),
             "Whether both are one version, as 1.0 and 1.0.0 are. ValueError for a text that is none.");

  // `accepts` parses its text into a Version before comparing, so for "name>=1.2" the version 1.10
  // will do, although as a text it sorts before 1.2. `specifier` returns the constraints alone,
  // and `str` the text of the whole requirement.
  py::class_<Requirement>(module, "Requirement",
                          "What a package needs of another, from a line such as \"name>=1.2; extra == 'socks'\".\n"
                          "ValueError for a line that doesn't read.")
      .def(py::init([](const Text& line) { return Requirement(line); }), py::arg("line"))
      .def_property_readonly("name", [](const Requirement& self) { return Text(self.name()); })
      .def_property_readonly("specifier", [](const Requirement& self) { return Text(self.specifiers().text()); })
      .def(
          "accepts",
          [](const Requirement& self, const Text& version) { return self.specifiers().contain(Version(version)); },
          py::arg("version"), "Whether this version will do. ValueError for a text that is none.")
      .def("applies", applies, py::arg("extras"), "Whether it counts here, without an extra or with one of these.")
      .def("__str__", [](const Requirement& self) { return Text(self.text()); });
}

}  // namespace qv_sdk::python
