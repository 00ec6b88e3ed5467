#pragma once

#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "tests/end_to_end/program.hpp"

/// The names and texts of an archive's members, in their order.
using Members = std::vector<std::pair<std::string, std::string>>;

inline void write_zip(const std::filesystem::path& path, const Members& members) {
  constexpr const char* SCRIPT = R"(
import sys, zipfile
with zipfile.ZipFile(sys.argv[1], "w") as archive:
    for name, text in zip(sys.argv[2::2], sys.argv[3::2]):
        entry = zipfile.ZipInfo(name)
        entry.external_attr = (0o755 if text.startswith("#!") else 0o644) << 16
        archive.writestr(entry, text)
)";
  std::filesystem::create_directories(path.parent_path());
  std::vector<std::string> command = {PLAIN_PYTHON, "-X", "utf8", "-c", SCRIPT, path};
  for (const auto& [name, text] : members) {
    command.insert(command.end(), {name, text});
  }
  if (const ProcessResult result = run_program(command); result.code != 0) {
    throw std::runtime_error(result.err);
  }
}

/// Returns what a package's wheel holds. `headers` are further lines of its metadata, each with its line end:
///
///   write_zip(folder / "engine.whl", wheel("engine", "2.0", {{"engine.py", ""}}, "Requires-Python: >=3.9\n"));
inline Members wheel(const std::string& name, const std::string& version, Members files,
                     const std::string& headers = "") {
  const std::string folder = name + "-" + version + ".dist-info/";
  files.emplace_back(folder + "METADATA", "Metadata-Version: 2.1\nName: " + name + "\nVersion: " + version + "\n" +
                                              headers + "\nWhat it is for.\n");
  files.emplace_back(folder + "RECORD", "");
  return files;
}
