#include "qv_sdk/python/bindings.hpp"
#include "qv_sdk/version.hpp"

namespace qv_sdk::python {

namespace py = pybind11;

void fill_version(py::module_& module) {
  module.attr("__version__") = VERSION;
  module.attr("__release_date__") = RELEASE_DATE;

  // Made when it is first asked for: importing `re` takes longer than the rest of the package together.
  module.def("__getattr__", [module](const std::string& name) -> py::object {
    if (name != "SEMVER") {
      throw py::attribute_error("module 'qv_sdk.version' has no attribute '" + name + "'");
    }
    const py::module_ re = py::module_::import("re");
    const py::object pattern = re.attr("compile")(SEMVER, re.attr("ASCII"));
    module.attr("SEMVER") = pattern;
    return pattern;
  });
}

}  // namespace qv_sdk::python
