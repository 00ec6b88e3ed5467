#pragma once

#include "qv_sdk/python/interpreter.hpp"

/// Returns where a worker's interpreter finds its modules. An engine is tried out with the same paths.
qv_sdk::python::InterpreterPaths worker_paths();
