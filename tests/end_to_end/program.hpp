#pragma once

#include <filesystem>
#include <string>
#include <vector>

extern const std::filesystem::path SHIPPED;  ///< the folder that ships
extern const std::string PROGRAM;            ///< the program in it
extern const std::string PLAIN_PYTHON;       ///< the interpreter that ships, as a program of its own

/// How a program ended, and all that it said.
struct Ended {
  int code;  ///< or minus the number of the signal that ended it
  std::string out;
  std::string err;
};

/// Runs a program to its end with no environment but the one given, as "NAME=value".
Ended run(const std::vector<std::string>& command, const std::vector<std::string>& environment = {},
          const std::filesystem::path& folder = ".");

/// A folder that goes away with its scope.
class TemporaryFolder {
 public:
  TemporaryFolder();
  ~TemporaryFolder();
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  const std::filesystem::path& path() const { return path_; }

  /// Writes a file, with the folders above it, and answers with its path.
  std::filesystem::path write(const std::filesystem::path& name, const std::string& text) const;

 private:
  std::filesystem::path path_;
};
