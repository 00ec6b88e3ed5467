#pragma once

#include <Python.h>

namespace qv_sdk::python {

/// The Python modules that the build compiles into the program: the package `qv_sdk`, the code that prepares the
/// interpreter, the code that packs engines, and the text encodings. The interpreter can't start without the encodings,
/// so it couldn't read them from an archive.
extern const struct _frozen FROZEN_MODULES[];

}  // namespace qv_sdk::python
