#include "main/worker.hpp"

#include <filesystem>
#include <iostream>

#include "qv_core/arguments.hpp"
#include "qv_core/frozen.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/python/interpreter.hpp"

namespace fs = std::filesystem;
using qv_core::USAGE_ERROR;

namespace {

/// What ships comes before anything that the interpreter might find by the same name elsewhere.
qv_sdk::python::Surroundings surroundings() {
  const fs::path here = qv_core::dist_dir();
  qv_sdk::python::Surroundings result{
      .program = qv_core::executable(), .search_path = {}, .stdlib = here / qv_core::STDLIB_ZIP};
  for (const std::string_view name : {qv_core::LIBS_DIR, qv_core::LIBS_ZIP}) {
    if (fs::exists(here / name)) {
      result.search_path.push_back(here / name);
    }
  }
  result.search_path.push_back(here);
  return result;
}

}  // namespace

int run_worker(const std::vector<std::string>& arguments) {
  if (arguments.empty()) {
    std::cerr << qv_core::RUN_WORKER << " needs the path of a worker script\n";
    return USAGE_ERROR;
  }
  const fs::path script = qv_sdk::platform::real_path(arguments.front());
  if (std::error_code unknown; !fs::is_regular_file(script, unknown)) {
    std::cerr << qv_core::RUN_WORKER << ": no such worker script: " << script.string() << '\n';
    return USAGE_ERROR;
  }
  return qv_sdk::python::run_script(surroundings(), script, {arguments.begin() + 1, arguments.end()});
}
