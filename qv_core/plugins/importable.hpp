#pragma once

#include <span>
#include <string_view>

#include "qv_sdk/manifest.hpp"

/// The core runs no interpreter, so it looks for a module where a worker's would.
namespace qv_core::plugins {

/// Made by the build from the interpreter that ships: what a worker imports without a file, and how such a file ends.
extern const std::span<const std::string_view> BUILT_IN_MODULES;
extern const std::span<const std::string_view> MODULE_SUFFIXES;

/// Whether the plug-in's worker would find a top-level module of this name: in the program, in what ships beside it,
/// beside the plug-in's script or in its `libs`. Nothing of the module is read, so it may still fail to import.
bool is_importable(std::string_view name, const qv_sdk::Manifest& manifest);

}  // namespace qv_core::plugins
