#include <algorithm>
#include <exception>
#include <iostream>
#include <string>
#include <string_view>
#include <vector>

#include "main/roles.hpp"
#include "qv_core/frozen.hpp"

namespace {

/// The program has six roles, and its arguments choose one. Only whole words count, so that a worker's own arguments
/// and a person's typing errors never choose a role.
int run(const std::vector<std::string>& arguments) {
  const std::string_view first = arguments.empty() ? "" : std::string_view(arguments.front());
  if (first == qv_core::RUN_WORKER) {
    return run_worker({arguments.begin() + 1, arguments.end()});
  }
  if (first == qv_core::DRAW_PICTURES) {
    return draw_pictures({arguments.begin() + 1, arguments.end()});
  }
  if (first == qv_core::PACK_ENGINE) {
    return pack_engine({arguments.begin() + 1, arguments.end()});
  }
  if (first == qv_core::TRY_ENGINE) {
    return try_engine({arguments.begin() + 1, arguments.end()});
  }
  if (std::ranges::find(arguments, qv_core::MCP) != arguments.end()) {
    return run_shim(arguments);
  }
  return serve_from_arguments(arguments);
}

}  // namespace

int main(int argc, char** argv) {
  try {
    qv_core::bootstrap();
    return run({argv + std::min(argc, 1), argv + argc});
  } catch (const std::exception& error) {
    std::cerr << "qv-core: " << error.what() << '\n';
    return 1;
  }
}
