/*
 * Hands the archives of engine copies to a worker as one environment variable, lets the copies of
 * a lease share a single release, and supplies the stateless source of empty leases.
 */
#include "qv_core/engines/leases.hpp"

#include <fmt/ranges.h>

#include "qv_sdk/engine.hpp"

namespace qv_core::engines {
namespace {

class NoEngines final : public Leases {
 public:
  Lease lease(const qv_sdk::Manifest& /*manifest*/, const std::vector<std::filesystem::path>& /*excluded*/) override {
    return Lease();
  }
  void refuse(const qv_sdk::Manifest& /*manifest*/, const std::filesystem::path& /*archive*/,
              std::string_view /*reason*/) override {}
};

NoEngines no_engines;

}  // namespace

Leases& NO_ENGINES = no_engines;

platform::Environment engine_paths_environment(const std::vector<std::filesystem::path>& archives) {
  std::vector<std::string> names;
  names.reserve(archives.size());
  for (const std::filesystem::path& archive : archives) {
    names.push_back(archive.string());
  }
  return names.empty() ? platform::Environment()
                       : platform::Environment{{qv_sdk::ENGINE_PATHS_ENV,
                                                fmt::to_string(fmt::join(names, qv_sdk::ENGINE_PATHS_SEPARATOR))}};
}

void Lease::release() const {
  // The exchange empties the function that all copies of the lease share before it runs, so a
  // later call through any of them, or one on a default lease, finds nothing to run.
  if (const auto release = std::exchange(*release_, nullptr)) {
    release();
  }
}

}  // namespace qv_core::engines
