#include "main/worker.hpp"

#include <filesystem>
#include <iostream>

#include "qv_core/frozen.hpp"
#include "qv_sdk/python/interpreter.hpp"

namespace fs = std::filesystem;

namespace {

constexpr int USAGE_ERROR = 2;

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

/// The script's real place, or as much of it as the system can tell: whether it is a file is looked at next.
fs::path resolved(const fs::path& script) {
  // The current folder may be gone, which is no matter to a script with an absolute path.
  const fs::path absolute = script.is_absolute() ? script : fs::current_path() / script;
  std::error_code unresolvable;
  const fs::path real = fs::weakly_canonical(absolute, unresolvable);
  return unresolvable ? absolute : real;
}

}  // namespace

int run_worker(const std::vector<std::string>& arguments) {
  if (arguments.empty()) {
    std::cerr << qv_core::RUN_WORKER << " needs the path of a worker script\n";
    return USAGE_ERROR;
  }
  const fs::path script = resolved(arguments.front());
  if (std::error_code unknown; !fs::is_regular_file(script, unknown)) {
    std::cerr << qv_core::RUN_WORKER << ": no such worker script: " << script.string() << '\n';
    return USAGE_ERROR;
  }
  return qv_sdk::python::run_script(surroundings(), script, {arguments.begin() + 1, arguments.end()});
}
