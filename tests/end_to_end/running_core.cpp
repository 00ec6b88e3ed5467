/*
 * Runs the core as a child process for a test and finds out how to reach it. The constructor
 * starts it on port 0 and polls the address file in the installation until that names the child,
 * so `port` and `token` are valid once it returns. The process inherits the reading end of
 * `parent_pipe`, which must therefore be declared before `process`. stop() closes the writing end,
 * which ends the core, and then collects its result.
 */
#include "tests/end_to_end/running_core.hpp"

#include <fmt/core.h>

#include <fstream>
#include <thread>

#include "qv_core/mcp/listen.hpp"
#include "qv_sdk/support/files.hpp"

namespace {

namespace fs = std::filesystem;

std::vector<std::string> joined(std::vector<std::string> first, const std::vector<std::string>& rest) {
  first.insert(first.end(), rest.begin(), rest.end());
  return first;
}

}  // namespace

void wait_until(const std::function<bool()>& condition) {
  constexpr std::chrono::minutes TIMEOUT(4);  // for a sanitized program on a machine that has much else to do
  const auto deadline = std::chrono::steady_clock::now() + TIMEOUT;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > deadline) {
      throw std::runtime_error("what the test waits for doesn't come");
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

RunningCore::RunningCore(const fs::path& home, const std::vector<std::string>& flags,
                         const std::vector<std::string>& environment, const std::string& program)
    : install_dir(home / "install"),
      process(joined({program, "--install-dir", "install", "--port", "0", "--exit-with-parent"}, flags),
              joined({"HOME=" + home.string()}, environment), home, parent_pipe.reading.number()) {
  namespace listen = qv_core::mcp::listen;
  wait_until([&] {
    // Comes first, so that a core which dies early fails the test at once with its own output, not
    // after the timeout.
    if (process.has_ended()) {
      throw std::runtime_error("the core has not started:\n" + process.err());
    }
    try {
      const listen::Listening address = listen::read(install_dir);
      port = static_cast<std::uint16_t>(address.port);
      // After a crash, the file may still name the last core, whose port is of no use.
      return address.pid == process.id();
    } catch (const listen::NotListening&) {  // yet, or the last core has just removed the file
      return false;
    }
  });
  token = qv_sdk::read_file(install_dir / "access-token");
}

std::string RunningCore::log() const { return qv_sdk::read_file(install_dir / "logs/core.log"); }

std::map<std::string, std::vector<pid_t>> RunningCore::children() const {
  std::map<std::string, std::vector<pid_t>> found;
  std::ifstream pids(fmt::format("/proc/{0}/task/{0}/children", process.id()));
  for (pid_t pid = 0; pids >> pid;) {
    std::ifstream arguments(fmt::format("/proc/{}/cmdline", pid));
    std::string role;
    // Zero bytes separate the arguments. The second read replaces the program's name with the
    // first argument, which is the role.
    std::getline(std::getline(arguments, role, '\0'), role, '\0');
    found[role].push_back(pid);
  }
  return found;
}

ProcessResult RunningCore::stop() {
  parent_pipe.writing = {};
  wait_until([&] { return process.has_ended(); });
  return process.wait();
}
