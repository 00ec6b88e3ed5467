#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace qv_sdk::python {

/// Where the embedded interpreter finds what isn't built into this program.
struct InterpreterPaths {
  std::filesystem::path program;                   ///< the file of this process
  std::vector<std::filesystem::path> search_path;  ///< folders and archives of packages, first one first
  std::filesystem::path stdlib;                    ///< the archive of the standard library
};

/// Runs `script` as the main program of this process, and answers with the process's exit code. The script can't tell
/// this from a plain `python script arguments...`: its exit codes, exit handlers and tracebacks are the interpreter's
/// own. Only its output goes line by line, and `multiprocessing` can't start further interpreters.
/// Nothing outside `paths` is looked for, whatever Python the machine or the environment has.
/// A process can run only one main program.
int run_script(const InterpreterPaths& paths, const std::filesystem::path& script,
               const std::vector<std::string>& arguments);

/// The same for a module that is built into this program, whose `main` gets the arguments. It finds all that a script
/// would, but for what lies beside one; and nothing is imported for it that isn't for a script.
int run_module(const InterpreterPaths& paths, const std::string& name, const std::vector<std::string>& arguments);

}  // namespace qv_sdk::python
