#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "tests/plugin_files.hpp"

/// Writes a plug-in into the installation. It notes each start of a worker. `methods` are those of its class, in
/// Python, and can use `tool(name, **properties)`.
inline void install_plugin(const TemporaryFolder& home, const std::string& id, const std::string& methods,
                           const std::string& manifest = R"("offers_tools": true)") {
  const std::filesystem::path folder = std::filesystem::path("install/plugins") / id;
  write_plugin(home, folder, manifest);
  home.write(folder / "worker.py", R"(
import os, sys, time
from pathlib import Path
from qv_sdk import *
from qv_sdk.tools import *
with Path(__file__).with_name("starts").open("a") as starts: print(os.getpid(), file=starts)
def tool(name, audience=("agent", "ui"), hints=Hints(), timeout_s=50, requires=(), **properties):
  schema = {"type": "object", "additionalProperties": False,
            "properties": {key: {"type": type, "description": "d"} for key, type in properties.items()}}
  return ToolDeclaration(name, "d", schema, hints, audience, timeout_s, requires)
class Tested(Plugin):)" + methods + "\nserve(Tested())\n");
}

/// Returns the ids of all processes that the plug-in has had.
inline std::vector<int> worker_pids(const TemporaryFolder& home, const std::string& id) {
  std::ifstream lines(home.path() / "install/plugins" / id / "starts");
  return {std::istream_iterator<int>(lines), {}};
}
