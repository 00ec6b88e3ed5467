#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "qv_core/paths.hpp"

namespace qv_core::api {

/// All that the HTTP layer is told. Nothing in it looks a folder up by itself, so none of the person's own is ever
/// touched by a test.
struct CoreContext {
  CorePaths paths;
  std::string token;
  std::uint16_t port;                              ///< the one that was asked for, and once it is bound the real one
  std::optional<std::filesystem::path> spa_dir{};  ///< the interface's files; without them there is the API alone
  std::filesystem::path key_file{};                ///< opens the stored secrets; without one, none can be kept
  std::string health_tag{};                        ///< by which whoever started the core tells it from another
  std::vector<std::string> catalog_keys{};         ///< in PEM: whose recipes may be installed
};

}  // namespace qv_core::api
