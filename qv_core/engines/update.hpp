#pragma once

#include <array>
#include <filesystem>
#include <string>

#include "qv_core/engines/declaration.hpp"
#include "qv_core/engines/store.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/http/client.hpp"
#include "qv_sdk/loop/pool.hpp"

/// One look for a newer version of one engine, to its end: asked for, chosen, fetched, checked and switched on.
namespace qv_core::engines {

enum class Result {
  TAKEN,
  REFUSED,      ///< for good: this version is never fetched again
  FAILED,       ///< this time
  CURRENT,      ///< there is nothing newer to be had
  UNREACHABLE,  ///< the index
};
constexpr auto texts_of(Result) {
  return std::to_array<std::string_view>({"taken", "refused", "failed", "current", "unreachable"});
}

struct Outcome {
  Result result;
  std::string detail{};
};

/// What a look uses of the core.
struct Surroundings {
  EngineStore& store;
  qv_sdk::http::Client& http;
  loop::Pool& pool;
  std::string index;  ///< its address
};

/// The person sees nothing of it; the log has every failure that can be expected, and this throws for no other reason
/// than a fault of ours. `plugin_dir` is the plug-in's own folder, with whose packages the engine must get along.
awaitable<Outcome> update_engine(Surroundings core, Engine engine, std::filesystem::path plugin_dir,
                                 qv_sdk::text::Instant now);

}  // namespace qv_core::engines
