#pragma once

#include <pybind11/pybind11.h>

/// Each function fills one native module; `modules.cpp` gives it its name.
namespace qv_sdk::python {

void fill_semver(pybind11::module_& module);
void fill_version(pybind11::module_& module);

}  // namespace qv_sdk::python
