/*
 * Reads the installation's folder from the arguments, then hands the standard streams to the shim
 * until it returns. Help and usage errors end the run before that, while plain text may still be
 * printed.
 */
#include <iostream>

#include "main/roles.hpp"
#include "qv_core/frozen.hpp"
#include "qv_core/mcp/shim.hpp"
#include "qv_core/paths.hpp"
#include "qv_core/platform/process.hpp"
#include "qv_core/support/arguments.hpp"
#include "qv_sdk/platform/real_path.hpp"

int run_shim(std::vector<std::string> arguments) {
  // The word may stand anywhere among the arguments, and the command line below has no such
  // option.
  std::erase(arguments, qv_core::MCP);
  std::filesystem::path install_dir;
  const qv_core::CommandLine command_line{
      "qv-core --mcp",
      "MCP stdio shim for Quivane",
      {{"--install-dir", "FOLDER", "the installation whose core to reach",
        [&](std::string_view value) { install_dir = value.empty() ? "." : value; }, /*required=*/true}}};
  if (const auto end = command_line.read(arguments)) {
    (end->code == 0 ? std::cout : std::cerr) << end->text;
    return end->code;
  }
  qv_core::platform::secure_standard_output();
  std::ios::sync_with_stdio(false);
  qv_core::mcp::serve_ai_app(qv_sdk::platform::real_path(qv_core::expand_home(install_dir)), std::cin, std::cout);
  return 0;
}
