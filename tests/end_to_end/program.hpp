#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string>
#include <vector>

#include "qv_sdk/platform/descriptor.hpp"
#include "tests/temporary_folder.hpp"

extern const std::filesystem::path SHIPPED_FOLDER;  ///< the folder that ships
extern const std::string PROGRAM;                   ///< the program in it
extern const std::string PLAIN_PYTHON;              ///< the interpreter that ships, as a program of its own

/// How a program ended, and all its output.
struct ProcessResult {
  int code;  ///< its exit code, or minus the number of the signal that ended it
  std::string out;
  std::string err;
};

/// A program that runs beside the test. It gets no environment but the one given, as "NAME=value": so it goes through
/// no proxy, and the package index of a core that isn't given one is a port of this machine where nobody listens.
/// Killed when this object is destroyed.
class Process {
 public:
  static constexpr int DEFAULT = -1;  ///< the null device for input; for output, `out` and `err`
  static constexpr int CLOSED = -2;   ///< no such stream at all

  /// `input` and `output` are descriptors for its standard streams, or one of those two.
  explicit Process(const std::vector<std::string>& command, const std::vector<std::string>& environment = {},
                   const std::filesystem::path& folder = ".", int input = DEFAULT, int output = DEFAULT);
  ~Process();
  Process(const Process&) = delete;
  Process& operator=(const Process&) = delete;

  pid_t id() const { return id_; }
  bool has_ended() const;

  /// What it has written so far.
  std::string out() const;
  std::string err() const;

  ProcessResult wait();

 private:
  qv_sdk::platform::Descriptor out_;
  qv_sdk::platform::Descriptor err_;
  pid_t id_ = 0;
};

/// Runs a program to its end.
ProcessResult run_program(const std::vector<std::string>& command, const std::vector<std::string>& environment = {},
                          const std::filesystem::path& folder = ".");
