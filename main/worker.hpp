#pragma once

#include <string>
#include <vector>

/// The worker role: runs one plug-in's script, given first in `arguments`, and answers with the process's exit code.
int run_worker(const std::vector<std::string>& arguments);
