#pragma once

#include <pybind11/pybind11.h>

namespace qv_sdk::python {

/// Makes every function and class of a filled module safe against any call, so that no binding has to think of it:
///
/// - None for `self`, and an object whose `__init__` hasn't run, raise TypeError. pybind11 would pass a null pointer to
///   C++ for the first, and raw memory for the second.
/// - Wrong arguments get one sentence about the call, in place of a list of overloads.
/// - What the call has logged reaches Python's `logging` before it returns.
///
/// Only this code depends on how pybind11 stores functions and classes. No function may have overloads.
void guard_calls(const pybind11::module_& module);

}  // namespace qv_sdk::python
