#pragma once

#include <pybind11/embed.h>

#include "qv_sdk/python/modules.hpp"

/// Starts the interpreter with the package's native modules, once for the test program. As in a worker, it runs until
/// the process ends: pybind11 would lose track of its own memory if the interpreter ended earlier.
inline void start_interpreter() {
  if (Py_IsInitialized() != 0) {
    return;
  }
  qv_sdk::python::register_modules();
  PyPreConfig memory;
  PyPreConfig_InitIsolatedConfig(&memory);
  memory.allocator = PYMEM_ALLOCATOR_MALLOC;  // the sanitizers don't see into Python's own
  Py_PreInitialize(&memory);

  PyConfig config;
  PyConfig_InitIsolatedConfig(&config);
  PyConfig_SetBytesString(&config, &config.home, PYTHON_HOME);
  Py_InitializeFromConfig(&config);
  PyConfig_Clear(&config);
}
