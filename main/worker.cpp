/*
 * Checks that a script is there and runs it in an interpreter inside this process, whose paths
 * come from the shipped program rather than from the environment.
 */
#include "main/worker.hpp"

#include <filesystem>
#include <iostream>

#include "qv_core/frozen.hpp"
#include "qv_core/platform/child.hpp"
#include "qv_core/support/arguments.hpp"
#include "qv_sdk/platform/real_path.hpp"

namespace fs = std::filesystem;
using qv_core::USAGE_ERROR;

qv_sdk::python::InterpreterPaths worker_paths() {
  return {.program = qv_core::executable(),
          .search_path = qv_core::shipped_search_path(),
          .stdlib = qv_core::dist_dir() / qv_core::STDLIB_ZIP};
}

int run_worker(const std::vector<std::string>& arguments) {
  if (arguments.empty()) {
    std::cerr << qv_core::RUN_WORKER << " needs the path of a worker script\n";
    return USAGE_ERROR;
  }
  const fs::path script = qv_sdk::platform::real_path(arguments.front());
  // With an error code, a path that can't be examined gives false instead of an exception, and so
  // gets the same message as a missing one.
  if (std::error_code unknown; !fs::is_regular_file(script, unknown)) {
    std::cerr << qv_core::RUN_WORKER << ": no such worker script: " << script.string() << '\n';
    return USAGE_ERROR;
  }
  // This precedes the script, which could start other programs from its first line.
  qv_core::platform::end_group_with_parent();
  return qv_sdk::python::run_script(worker_paths(), script, {arguments.begin() + 1, arguments.end()});
}
