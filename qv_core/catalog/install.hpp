#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "qv_core/catalog/local_catalog.hpp"
#include "qv_core/mcp/outcome.hpp"
#include "qv_sdk/loop/pool.hpp"

namespace qv_core::catalog {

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

/// Fetches an entry of the last index, has its plug-in read it, and puts it in its place. Throws InstallRefused.
awaitable<void> install(const Sources& sources, std::shared_ptr<LocalCatalog> local, Entry entry);

}  // namespace qv_core::catalog
