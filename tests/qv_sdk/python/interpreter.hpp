#pragma once

#include <pybind11/embed.h>

#include "qv_sdk/python/modules.hpp"

/// Starts the interpreter with the package's native modules, once for the test program. As in a worker, it ends with
/// the process: pybind11 loses track of its own memory when the interpreter ends before.
inline void start_interpreter() {
  if (Py_IsInitialized() != 0) {
    return;
  }
  qv_sdk::python::register_modules();
  PyPreConfig memory;
  PyPreConfig_InitIsolatedConfig(&memory);
  memory.allocator = PYMEM_ALLOCATOR_MALLOC;  // which the sanitizers see into
  Py_PreInitialize(&memory);

  PyConfig config;
  PyConfig_InitIsolatedConfig(&config);
  PyConfig_SetBytesString(&config, &config.home, PYTHON_HOME);
  Py_InitializeFromConfig(&config);
  PyConfig_Clear(&config);
}
