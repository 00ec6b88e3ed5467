#pragma once

#include <pybind11/pybind11.h>

namespace qv_sdk::python {

/// Makes every function and class of a filled module safe against any call, so that no binding has to think of it:
///
/// - None for `self`, and an object whose `__init__` hasn't run, raise TypeError. pybind11 would hand the one to C++ as
///   a null pointer, and the other as raw memory.
/// - Wrong arguments get one sentence about the call, in place of a list of overloads.
/// - What the call has logged reaches Python's `logging` before it returns.
///
/// Only this module knows how pybind11 keeps functions and classes. It expects no function to have overloads.
void guard_calls(const pybind11::module_& module);

}  // namespace qv_sdk::python
