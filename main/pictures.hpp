#pragma once

#include <string>
#include <vector>

/// The role of a process that opens a stranger's pictures. Its arguments are the descriptors from and to the core.
int draw_pictures(const std::vector<std::string>& arguments);
