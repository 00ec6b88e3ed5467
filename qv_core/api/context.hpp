#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "qv_core/paths.hpp"

namespace qv_core::api {

/// The configuration of the HTTP layer. The layer looks up no folder by itself, so no test ever touches the person's
/// own.
struct CoreContext {
  CorePaths paths;
  std::string token;
  std::uint16_t port;                              ///< the requested port, and once it is bound the real one
  std::optional<std::filesystem::path> spa_dir{};  ///< the interface's files. Without it, only the API is served
  std::filesystem::path key_file{};                ///< has the key for secrets. Without it, none can be stored
  std::string health_tag{};                        ///< returned by /health, to tell this core from another
  std::vector<std::string> catalog_keys{};         ///< in PEM: the public keys that may sign the catalogue
};

}  // namespace qv_core::api
