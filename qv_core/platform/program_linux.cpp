/*
 * Finds the program that this process runs, tells whether a file can be executed, and lists the
 * folders of PATH.
 */
#include <unistd.h>

#include "qv_core/platform/environment.hpp"
#include "qv_core/platform/program.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_core::platform {

constexpr std::string_view PATH_SEPARATOR = ":";

std::filesystem::path running_program() { return std::filesystem::read_symlink("/proc/self/exe"); }

bool is_program(const std::filesystem::path& file) {
  // Takes the error in place of an exception, so a file that is missing or can't be examined is no
  // program.
  std::error_code unknown;
  return std::filesystem::is_regular_file(file, unknown) && access(file.c_str(), X_OK) == 0;
}

std::vector<std::filesystem::path> search_path() {
  const std::string named = environment_value("PATH");
  std::vector<std::filesystem::path> folders;
  for (const std::string_view folder : qv_sdk::text::split(named, PATH_SEPARATOR)) {
    // Also drops empty names, which a shell would take for the current folder.
    if (folder.starts_with('/')) {
      folders.emplace_back(folder);
    }
  }
  return folders;
}

}  // namespace qv_core::platform
