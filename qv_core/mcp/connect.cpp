/*
 * Joins the executable's path, the MCP argument and the installation's folder into one command.
 */
#include "qv_core/mcp/connect.hpp"

#include "qv_core/frozen.hpp"

namespace qv_core::mcp {

Command shim_command(const std::filesystem::path& install_dir) {
  return {executable().string(), {std::string(MCP), "--install-dir", install_dir.string()}};
}

}  // namespace qv_core::mcp
