#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "qv_core/ipc/requests.hpp"

/// Collects all that a plug-in says in one run, for tests and benchmarks. It has none of the policy of the core's own
/// runs: no queue, no database and no journal, and nothing that the worker says is checked.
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
  std::size_t unknown = 0;  ///< frames and records that fit none of the other members
  qv_sdk::text::JsonArray resolutions;

  /// Returns whether the run can be continued, as its last checkpoint says. False without a checkpoint.
  bool resumable() const;

  /// Returns how the run has ended, or `std::nullopt` if the worker ended without saying.
  std::optional<std::string> result() const;
};

/// Called with each record as it comes. It may stop the run.
using OnRecord = std::function<void(const qv_sdk::text::Json& record)>;

/// Receives frames until the worker ends, and answers its requests meanwhile. Throws as `WorkerSession::receive` does.
awaitable<RunResult> collect(ipc::WorkerSession& session, RealSeconds silence_timeout, const ipc::RpcHandler& handler,
                             OnRecord on_record);

}  // namespace qv_core::plugins
