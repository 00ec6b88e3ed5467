#pragma once

#include <Python.h>

namespace qv_sdk::python {

/// Python code that is compiled into the program by the build: the package `qv_sdk`, what prepares the interpreter,
/// what packs engines, and the text encodings, without which it can't start and so can't read an archive that holds
/// them.
extern const struct _frozen FROZEN_MODULES[];

}  // namespace qv_sdk::python
