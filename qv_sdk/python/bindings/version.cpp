/*
 * Publishes the version constants, and a version pattern that is compiled on first use.
 */
#include "qv_sdk/version.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/convert.hpp"

namespace qv_sdk::python {

void fill_version(py::module_& module) {
  module.attr("__version__") = VERSION;
  module.attr("__release_date__") = RELEASE_DATE;
  lazy_patterns(module, {{"SEMVER", SEMVER, "ASCII"}});
  // A star import skips names with a leading underscore unless `__all__` lists them.
  set_public_names(module, {"SEMVER", "__release_date__", "__version__"});
}

}  // namespace qv_sdk::python
