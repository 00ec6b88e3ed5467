#pragma once

#include <string>
#include <vector>

/// The role of a process that packs one fresher version of a plug-in's engine and tries it out. Its argument is the
/// path of a `qv_core::engines::Request`. The exit code is the answer: 0 for a version that can be used, or
/// `qv_core::engines::REFUSED`. Any other says nothing about the version.
int pack_engine(const std::vector<std::string>& arguments);

/// What that process turns into for the trial: the packing has imported much that a worker hasn't, and an engine might
/// only work with it.
int try_engine(const std::vector<std::string>& arguments);
