/*
 * Gives Python the table of metrics and the unit in which each is counted. `unit_of` turns the
 * empty result of the C++ lookup into a KeyError, so that it behaves like a dict.
 */
#include "qv_sdk/metrics.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/convert.hpp"

namespace qv_sdk::python {

template <>
inline constexpr auto SIGNATURE_TYPE<Unit> = py::detail::const_name("qv_sdk.metrics.Unit");

void fill_metrics(py::module_& module) {
  enumeration<Unit>(module, "Unit", "What the number of a metric counts. It is whole in each of them.");
  module.attr("METRICS") = mapping_of(METRICS);
  module.def(
      "unit_of",
      [](const Text& metric) {
        if (const auto unit = unit_of(metric)) {
          return *unit;
        }
        // Sets the error by hand so that its argument is the bare name, as with a dict; the
        // exception then carries the pending error through pybind11.
        py::set_error(PyExc_KeyError, to_str(metric));
        throw py::error_already_set();
      },
      py::arg("metric"), "The unit of one of `METRICS`. Any other name raises KeyError.");
}

}  // namespace qv_sdk::python
