#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "qv_core/catalog/local_catalog.hpp"
#include "qv_core/mcp/outcome.hpp"
#include "qv_sdk/loop/thread_pool.hpp"

namespace qv_core::catalog {

/// What `install` uses: where recipes come from, and how their plug-ins are asked to check them.
struct InstallServices {
  CatalogClient client;
  std::filesystem::path snapshot;  ///< folder of the catalogue that ships with the program, if it does

  /// Calls a tool that the plug-in offers to the core alone.
  std::function<awaitable<mcp::CallOutcome>(std::string plugin_id, std::string tool,
                                            qv_sdk::text::JsonObject arguments)>
      ask;
  loop::ThreadPool& pool;
};

/// Fetches the files of an entry, has its plug-in check them, and installs them. Throws InstallRefused.
awaitable<void> install(const InstallServices& services, std::shared_ptr<LocalCatalog> local, Entry entry);

}  // namespace qv_core::catalog
