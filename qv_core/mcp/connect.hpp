#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

/// How an AI app connects, as the core and the bridge both need it.
namespace qv_core::mcp {

/// The HTTP header in which the bridge names the AI app that it serves. The name is percent-encoded.
inline constexpr std::string_view CLIENT_HEADER = "X-QV-MCP-Client";

/// The core's name among the MCP servers in an app's settings.
inline constexpr std::string_view SERVER = "quivane";

struct Command {
  std::string command;
  std::vector<std::string> args;
};

/// Returns the command with which an AI app starts the bridge to that installation's core. It works in any folder, and
/// holds no access token, since an app's settings are sometimes shared.
Command shim_command(const std::filesystem::path& install_dir);

}  // namespace qv_core::mcp
