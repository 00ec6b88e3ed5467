/*
 * Gives Python a way to look up the field types of a record class at run time.
 */
#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {

void fill_types(py::module_& module) {
  module.def("field_types", field_types, py::arg("type"),
             "A dict of a record's fields and the types that signatures would have for them; None for another class.");
}

}  // namespace qv_sdk::python
