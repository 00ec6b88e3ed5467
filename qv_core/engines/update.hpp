#pragma once

#include <filesystem>
#include <string>

#include "qv_core/engines/declaration.hpp"
#include "qv_core/engines/store.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/http/client.hpp"
#include "qv_sdk/loop/thread_pool.hpp"

namespace qv_core::engines {

/// What `update_engine` uses of the core.
struct UpdateServices {
  EngineStore& store;
  qv_sdk::http::Client& http;
  loop::ThreadPool& pool;
  std::string index;  ///< address of the package index
};

/// Looks for a newer version of one engine, downloads it, has it checked, and puts it into use. `plugin_dir` is the
/// plug-in's own folder: the engine must get along with the packages in it.
///
/// Logs the result, and every failure that can be expected. Throws only for a fault in the core itself.
awaitable<void> update_engine(UpdateServices services, Engine engine, std::filesystem::path plugin_dir,
                              qv_sdk::text::Instant now);

}  // namespace qv_core::engines
