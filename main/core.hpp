#pragma once

#include <string>
#include <vector>

/// The core's role, from its command line to its exit code. An error that ends it is in the log before it is thrown.
int serve_from_arguments(const std::vector<std::string>& arguments);
