#pragma once

#include <string>
#include <vector>

#include "qv_sdk/python/interpreter.hpp"

/// What every worker's interpreter finds, and that of whoever judges for a worker.
qv_sdk::python::Surroundings workers_surroundings();

/// The worker role: runs one plug-in's script, given first in `arguments`, and answers with the process's exit code.
int run_worker(const std::vector<std::string>& arguments);
