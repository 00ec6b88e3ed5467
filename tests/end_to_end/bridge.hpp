#pragma once

#include <fmt/core.h>

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "qv_sdk/platform/pipe.hpp"
#include "tests/end_to_end/program.hpp"
#include "tests/end_to_end/running_core.hpp"

/// Returns a message of an AI app. `params` is JSON.
inline std::string request(const std::string& method, const std::string& params = "{}") {
  return fmt::format(R"({{"jsonrpc": "2.0", "id": 1, "method": "{}", "params": {}}})", method, params);
}

inline std::string call(const std::string& tool, const std::string& arguments = "{}") {
  return request("tools/call", fmt::format(R"({{"name": "{}", "arguments": {}}})", tool, arguments));
}

/// A running bridge, as the AI app sees it that has started it.
class Bridge {
 public:
  explicit Bridge(const std::vector<std::string>& command)
      : process_(command, {}, std::filesystem::temp_directory_path(), messages_.reading.number()) {}

  void send(const std::string& message) const {
    const std::string line = message + '\n';
    for (std::string_view left = line; !left.empty();) {
      left.remove_prefix(write_some(messages_.writing, left));
    }
  }

  /// Waits for the next line and returns it.
  std::string receive() {
    std::string line;
    wait_until([&] { return (line = process_.out().substr(read_)).ends_with('\n'); });
    read_ += line.size();
    return line.substr(0, line.size() - 1);
  }

  std::string ask(const std::string& message) {
    send(message);
    return receive();
  }

  ProcessResult end() {
    messages_.writing = {};
    return process_.wait();
  }

 private:
  qv_sdk::platform::Pipe messages_;
  Process process_;
  std::size_t read_ = 0;
};
