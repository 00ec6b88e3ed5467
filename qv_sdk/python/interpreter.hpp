#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace qv_sdk::python {

/// Where the embedded interpreter finds what isn't built into this program.
struct InterpreterPaths {
  std::filesystem::path program;                   ///< the executable of this process
  std::vector<std::filesystem::path> search_path;  ///< folders and archives of packages, first one first
  std::filesystem::path stdlib;                    ///< the archive of the standard library
};

/// Runs `script` as the main program of this process, and returns the process's exit code. The script can't tell this
/// from a plain `python script arguments...`: its exit codes, exit handlers and tracebacks are the interpreter's own.
/// Only its output is flushed after each line, and `multiprocessing` can't start further interpreters.
///
/// Modules that aren't built in come only from `paths` and the script's folder, whatever Python the machine has. Throws
/// std::runtime_error if the interpreter doesn't start. A process can run only one main program.
int run_script(const InterpreterPaths& paths, const std::filesystem::path& script,
               const std::vector<std::string>& arguments);

/// Like `run_script`, but calls `main` of a module that is built into this program, with the arguments. The module
/// finds all that a script would, except for files beside the script, and nothing more is imported for it in advance.
int run_module(const InterpreterPaths& paths, const std::string& name, const std::vector<std::string>& arguments);

}  // namespace qv_sdk::python
