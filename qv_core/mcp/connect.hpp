#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

/// What the core and the bridge to it both say of an AI app's connection.
namespace qv_core::mcp {

/// By which the bridge names the AI app that it serves. The name is percent-encoded.
inline constexpr std::string_view CLIENT_HEADER = "X-QV-MCP-Client";

/// The core's name among the MCP servers in an app's settings.
inline constexpr std::string_view SERVER = "quivane";

struct Command {
  std::string command;
  std::vector<std::string> args;
};

/// What an AI app starts to reach that installation's core. It works in any folder, and holds no access token: an app's
/// settings are sometimes shared.
Command shim_command(const std::filesystem::path& install_dir);

}  // namespace qv_core::mcp
