#pragma once

#include <filesystem>
#include <string>

#include "tests/temporary_folder.hpp"

/// Writes the manifest of a plug-in into `folder`, a path below `home`, and returns that folder's whole path. `more`
/// are further members, which override those that it needs.
inline std::filesystem::path write_plugin(const TemporaryFolder& home, const std::filesystem::path& folder,
                                          const std::string& more = "") {
  const std::string needed = R"({"id": ")" + folder.filename().string() +
                             R"(", "version": "1.0", "protocol": 1, "entry": "worker.py", "addresses": ["*"])";
  return home.write(folder / "plugin.json", needed + (more.empty() ? "" : ", ") + more + "}").parent_path();
}
