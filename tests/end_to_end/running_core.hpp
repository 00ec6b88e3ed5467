#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "qv_sdk/platform/pipe.hpp"
#include "tests/end_to_end/client.hpp"
#include "tests/end_to_end/program.hpp"

/// Waits until `condition` returns true. Throws if that takes far too long.
void wait_until(const std::function<bool()>& condition);

/// The shipped program as a shell starts it: on a free port, and tied to the test by a pipe. `home` is its working and
/// its home folder, and the installation is "install" in there.
class RunningCore {
 public:
  /// Returns once the core listens.
  explicit RunningCore(const std::filesystem::path& home, const std::vector<std::string>& flags = {},
                       const std::vector<std::string>& environment = {}, const std::string& program = PROGRAM);

  /// Returns a new connection that has the token.
  Client client() const { return Client(port, "Authorization: Bearer " + token + "\r\n"); }

  std::string log() const;

  /// Returns the ids of its child processes, by their roles: "--run-worker", "--draw-pictures".
  std::map<std::string, std::vector<pid_t>> children() const;

  /// Closes the pipe, and waits for the core to end.
  ProcessResult stop();

  const std::filesystem::path install_dir;
  qv_sdk::platform::Pipe parent_pipe;
  Process process;
  std::uint16_t port = 0;
  std::string token;
};
