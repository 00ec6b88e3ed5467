#pragma once

#include <cstdint>
#include <filesystem>
#include <stdexcept>
#include <string_view>

/// The file in which a running core publishes where it can be reached: {"port": 8765, "pid": 4711}
namespace qv_core::mcp::listen {

inline constexpr std::string_view LISTEN_FILE = "core-listen";

struct Listening {
  std::int64_t port;
  std::int64_t pid;
};

/// Thrown if the file is missing or invalid.
class NotListening : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

std::filesystem::path listen_path(const std::filesystem::path& install_dir);

/// Writes the file for this process, and replaces another's. Throws std::filesystem::filesystem_error.
void announce(const std::filesystem::path& install_dir, std::uint16_t port);

/// Removes the file, unless another core has replaced it. Failures are only logged.
void withdraw(const std::filesystem::path& install_dir);

/// Returns the content of the file. Checks neither the port nor the process, and a killed core leaves its file behind.
/// Throws NotListening if the file is missing or invalid.
Listening read(const std::filesystem::path& install_dir);

}  // namespace qv_core::mcp::listen
