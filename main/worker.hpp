#pragma once

#include "qv_sdk/python/interpreter.hpp"

/// What a worker's interpreter finds. An engine is tried out with the same.
qv_sdk::python::InterpreterPaths worker_paths();
