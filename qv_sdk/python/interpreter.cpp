/*
 * Starts the Python interpreter inside this process and runs one main program in it. `run_script`
 * and `run_module` differ only in the option of the configuration that holds the program, and both
 * go through `run`. That calls `start`, gives the archive of the standard library to `prepare` of
 * `_qv_startup`, and leaves the main program to `Py_RunMain`. The order in `start` matters:
 * modules are registered before Python initialises, and the text settings are fixed before any
 * string is decoded.
 */
#include "qv_sdk/python/interpreter.hpp"

#include <pybind11/pybind11.h>

#include <stdexcept>

#include "qv_sdk/python/guard.hpp"
#include "qv_sdk/python/log_lines.hpp"
#include "qv_sdk/python/modules.hpp"
#include "qv_sdk/support/archive.hpp"

namespace qv_sdk::python {
namespace {

namespace py = pybind11;

void require(const PyStatus& status) {
  if (PyStatus_Exception(status) != 0) {
    throw std::runtime_error(std::string("Python doesn't start: ") + status.err_msg);
  }
}

/// The interpreter's configuration, freed with its scope.
class Config {
 public:
  Config() { PyConfig_InitPythonConfig(&values); }
  ~Config() { PyConfig_Clear(&values); }
  Config(const Config&) = delete;
  Config& operator=(const Config&) = delete;

  void set(wchar_t*& option, const std::string& value) {
    require(PyConfig_SetBytesString(&values, &option, value.c_str()));
  }
  // The list takes a copy, so the decoded string is freed here in every case, and before `require`
  // can throw. A null from the decoding is reported as lack of memory.
  void append(PyWideStringList& list, const std::string& value) {
    wchar_t* decoded = Py_DecodeLocale(value.c_str(), nullptr);
    const PyStatus status = decoded == nullptr ? PyStatus_NoMemory() : PyWideStringList_Append(&list, decoded);
    PyMem_RawFree(decoded);
    require(status);
  }

  PyConfig values{};
};

/// The option of Python's configuration that holds the main program: its file, or a line of code.
using MainProgram = wchar_t* PyConfig::*;

void start(const InterpreterPaths& paths, MainProgram option, const std::string& name,
           const std::vector<std::string>& arguments) {
  register_modules();

  // File names and streams are UTF-8, whatever the locale. A name that isn't UTF-8 is passed through unchanged.
  PyPreConfig text;
  PyPreConfig_InitPythonConfig(&text);
  text.use_environment = 0;
  text.parse_argv = 0;
  text.utf8_mode = 1;
  text.coerce_c_locale = 0;
#if __has_feature(address_sanitizer)
  text.allocator = PYMEM_ALLOCATOR_MALLOC;  // the sanitizer doesn't see into Python's own
#endif
  require(Py_PreInitialize(&text));

  Config config;
  config.values.use_environment = 0;
  config.values.user_site_directory = 0;
  config.values.site_import = 0;
  config.values.write_bytecode = 0;  // the folders of an installation may be sealed by a signature
  config.values.parse_argv = 0;
  config.set(config.values.program_name, paths.program);
  config.set(config.values.executable, paths.program);
  config.set(config.values.home, paths.program.parent_path());
  // Without this flag Python would work out a search path of its own instead of taking the list
  // below.
  config.values.module_search_paths_set = 1;
  for (const std::filesystem::path& entry : paths.search_path) {
    config.append(config.values.module_search_paths, entry);
  }
  config.values.safe_path = static_cast<int>(option == &PyConfig::run_command);  // or it searches the current folder
  config.set(config.values.*option, name);
  // This becomes `sys.argv[0]`, so the program's own arguments begin at 1 for a script and for a
  // line of code alike.
  config.append(config.values.argv, name);
  for (const std::string& argument : arguments) {
    config.append(config.values.argv, argument);
  }
  require(Py_InitializeFromConfig(&config.values));
}

int run(const InterpreterPaths& paths, MainProgram option, const std::string& name,
        const std::vector<std::string>& arguments) {
  Archive stdlib(paths.stdlib);
  start(paths, option, name, arguments);
  {
    // The block ends before `Py_RunMain`, which finalises the interpreter: `startup` must give up
    // its reference while Python still runs.
    py::module_ startup = py::module_::import("_qv_startup");
    py::class_<Archive>(startup, "Archive")
        .def("__contains__", &Archive::contains)
        .def("read", [](const Archive& archive, std::string_view name) { return py::bytes(archive.read(name)); });
    startup.def("route_log_lines", route_log_lines).def("stop_routing_log_lines", stop_routing_log_lines);
    // Guards only what the module holds by now, so it follows the last `def`.
    guard_calls(startup);
    startup.attr("prepare")(std::move(stdlib));
  }
  return Py_RunMain();
}

}  // namespace

int run_script(const InterpreterPaths& paths, const std::filesystem::path& script,
               const std::vector<std::string>& arguments) {
  return run(paths, &PyConfig::run_filename, script, arguments);
}

int run_module(const InterpreterPaths& paths, const std::string& name, const std::vector<std::string>& arguments) {
  // The name "a.b" gives "import sys, a.b; a.b.main(*sys.argv[1:])". The name becomes code, so it
  // must be a dotted module name. The arguments travel in `sys.argv` and need no quoting.
  const std::string call = "import sys, " + name + "; " + name + ".main(*sys.argv[1:])";
  return run(paths, &PyConfig::run_command, call, arguments);
}

}  // namespace qv_sdk::python
