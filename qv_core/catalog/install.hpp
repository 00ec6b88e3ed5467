#pragma once

#include <filesystem>
#include <functional>
#include <stdexcept>
#include <string>

#include "qv_core/catalog/service.hpp"
#include "qv_core/catalog/store.hpp"
#include "qv_core/mcp/outcome.hpp"
#include "qv_sdk/loop/pool.hpp"

namespace qv_core::catalog {

/// A recipe isn't installed, and `what()` says why. One that was there before is still there.
class InstallRefused : public std::runtime_error {
 public:
  enum class Kind {
    FAILED,
    UNKNOWN,  ///< the catalogue has no such entry
    TOO_NEW,  ///< it needs a newer program
  };

  explicit InstallRefused(const std::string& reason, Kind kind = Kind::FAILED)
      : std::runtime_error(reason), kind_(kind) {}

  Kind kind() const { return kind_; }

 private:
  Kind kind_;
};

constexpr auto texts_of(InstallRefused::Kind) {
  return std::to_array<std::string_view>({"failed", "unknown", "too_new"});
}

/// Where recipes come from, and who can read them.
struct Sources {
  CatalogService service;
  std::filesystem::path snapshot;  ///< the catalogue as it came with the program, if it did

  /// Asks a plug-in by a tool that it offers to the core.
  std::function<awaitable<mcp::CallOutcome>(std::string plugin_id, std::string tool,
                                            qv_sdk::text::JsonObject arguments)>
      ask;
  loop::Pool& pool;
};

/// Puts an entry of a trusted index in the place of what is installed of it. Throws InstallRefused.
awaitable<void> install(const Sources& sources, CatalogStore store, Entry entry);

}  // namespace qv_core::catalog
