#pragma once

#include <string>
#include <vector>

// The program's roles. Each runs until its work is done, and returns the exit code for the process.

/// The core. Returns 1 if another core has the installation. Any other error that ends the core is logged, and then
/// thrown.
int serve_from_arguments(const std::vector<std::string>& arguments);

/// A worker: runs the plug-in's script that `arguments` begin with.
int run_worker(const std::vector<std::string>& arguments);

/// Opens strangers' pictures. The arguments are the descriptors from and to the core.
int draw_pictures(const std::vector<std::string>& arguments);

/// Packs one newer version of a plug-in's engine and tries it out. The argument is the path of a
/// `qv_core::engines::Request`. Returns 0 for a version that can be used, and `qv_core::engines::REFUSED` for one that
/// can't. Any other exit code says nothing about the version.
int pack_engine(const std::vector<std::string>& arguments);

/// Tries out the packed version. `pack_engine` replaces its own process with this one: the packing has imported much
/// that a worker hasn't, and an engine might work only with that.
int try_engine(const std::vector<std::string>& arguments);

/// The bridge, which AI apps start: carries their messages between its standard streams and the core.
int run_shim(std::vector<std::string> arguments);
