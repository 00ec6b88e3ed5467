#pragma once

#include <filesystem>
#include <string>

#include "qv_core/engines/declaration.hpp"
#include "qv_core/engines/store.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/http/client.hpp"
#include "qv_sdk/loop/pool.hpp"

namespace qv_core::engines {

/// What a look for a newer engine uses of the core.
struct UpdateServices {
  EngineStore& store;
  qv_sdk::http::Client& http;
  loop::Pool& pool;
  std::string index;  ///< its address
};

/// Looks for a newer version of one engine, and has it fetched, checked and switched on. `plugin_dir` is the plug-in's
/// own folder, with whose packages the engine must get along.
///
/// The log has whatever comes of it, every trouble that can be expected included. This throws for faults of ours alone.
awaitable<void> update_engine(UpdateServices core, Engine engine, std::filesystem::path plugin_dir,
                              qv_sdk::text::Instant now);

}  // namespace qv_core::engines
