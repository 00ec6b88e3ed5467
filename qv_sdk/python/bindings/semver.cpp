/*
 * Lets Python compare two version texts by number and not by character: "1.10.0" is newer than
 * "1.9.0".
 */
#include "qv_sdk/semver.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/convert.hpp"

namespace qv_sdk::python {

void fill_semver(py::module_& module) {
  module.def(
      "is_newer", wrap(is_newer), py::arg("candidate"), py::arg("current"),
      "Whether `candidate` is a strictly newer version than `current`, by SemVer 2.0.0. Never fails for any text.");
}

}  // namespace qv_sdk::python
