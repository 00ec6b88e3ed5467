#pragma once

#include <string_view>

#include "qv_sdk/manifest.hpp"

/// The core runs no interpreter, so it looks for a module where a worker's would.
namespace qv_core::plugins {

/// Returns whether the plug-in's worker would find a top-level module of this name: in the program, in what ships
/// beside it, beside the plug-in's script or in its `libs`. The module isn't read, so it may still fail to import.
bool is_importable(std::string_view name, const qv_sdk::Manifest& manifest);

}  // namespace qv_core::plugins
