#pragma once

#include <string>
#include <vector>

/// The role that AI apps start: it carries their messages between its standard streams and the core.
int run_shim(std::vector<std::string> arguments);
