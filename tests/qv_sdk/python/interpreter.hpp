#pragma once

#include <pybind11/embed.h>

#include "qv_sdk/python/modules.hpp"

/// The interpreter with the package's native modules, for the length of one test.
class Interpreter {
 public:
  Interpreter() {
    qv_sdk::python::register_modules();
    PyConfig config;
    PyConfig_InitIsolatedConfig(&config);
    PyConfig_SetBytesString(&config, &config.home, PYTHON_HOME);
    interpreter_.emplace(&config);
  }

 private:
  std::optional<pybind11::scoped_interpreter> interpreter_;
};
