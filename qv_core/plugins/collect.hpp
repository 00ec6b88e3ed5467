#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "qv_core/ipc/requests.hpp"

/// Hearing one run out, to see how a plug-in behaves, as the tests and the benchmarks do. It has none of the policy of
/// the core's own runs: no queue, no database and no journal, and nothing that the worker says is checked.
namespace qv_core::plugins {

/// All that a worker has said in a run, in its order and as it said it.
struct RunResult {
  qv_sdk::text::JsonArray items;
  qv_sdk::text::JsonArray groups;
  qv_sdk::text::JsonArray checkpoints;
  std::optional<qv_sdk::text::Json> outcome;    ///< the last one
  qv_sdk::text::JsonArray journal;              ///< "key", "params" and "category" of each line
  std::vector<qv_sdk::text::JsonArray> boards;  ///< the rows of each frame of progress
  std::vector<std::pair<std::string, qv_sdk::text::JsonObject>> rpc_calls;
  std::size_t unknown = 0;  ///< frames and records that have no place here
  qv_sdk::text::JsonArray resolutions;

  /// What the last checkpoint says. Without one, a run can't be continued.
  bool resumable() const;

  /// How the run has ended; nothing if the worker has died without saying.
  std::optional<std::string> result() const;
};

/// Sees each record as it comes, and may stop the run.
using OnRecord = std::function<void(const qv_sdk::text::Json& record)>;

/// Reads until the worker ends, and answers its requests meanwhile. Fails as the session does.
awaitable<RunResult> collect(ipc::WorkerSession& session, RealSeconds silence_timeout, const ipc::RpcHandler& handler,
                             OnRecord on_record);

}  // namespace qv_core::plugins
