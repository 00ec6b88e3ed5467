#pragma once

#include <string>
#include <vector>

#include "qv_sdk/python/interpreter.hpp"

/// What the interpreter of a worker finds, and that of the process which judges whether a worker can import an engine.
qv_sdk::python::Surroundings workers_surroundings();

/// The worker role: runs one plug-in's script, given first in `arguments`, and answers with the process's exit code.
int run_worker(const std::vector<std::string>& arguments);
