/*
 * Binds the factor by which a process's clock differs from real time, and the checks on such
 * numbers.
 */
#include "qv_sdk/clock_scale.hpp"
#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/convert.hpp"
#include "qv_sdk/python/seconds.hpp"

namespace qv_sdk::python {

void fill_clock(py::module_& module) {
  module.attr("SCALE_ENV") = SCALE_ENV;
  module.def("parse_scale", wrap(parse_scale), py::arg("raw"),
             "The factor that a value of the variable names. A broken one gives 1.0 and a warning.");
  module.def("clock_scale", clock_scale, "The factor of this process. 1.0 is real time.");
  module.def("system_monotonic", system_monotonic, "The reading of `system_clock()`, for threads.");

  // The check gets the number and also the text that Python shows for it: for `2` these are 2.0
  // and "2".
  module.def("check_scale", [](const py::object& scale) { check_scale(py::float_(scale), from_str(py::repr(scale))); });
  // Goes through the C++ duration and back, so the result is a time that a duration can hold.
  module.def("bounded", [](RealSeconds time) { return RealSeconds(to_duration(time)); });
}

}  // namespace qv_sdk::python
