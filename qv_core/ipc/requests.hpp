#pragma once

#include <functional>
#include <string>

#include "qv_core/ipc/session.hpp"

/// Handles the requests of workers, whatever they are for. A worker's handler decides which methods it may call.
namespace qv_core::ipc {

/// Returns the result of a worker's request, or throws to refuse it: the worker gets the text of the exception.
using RpcHandler = std::function<awaitable<qv_sdk::text::Json>(std::string method, qv_sdk::text::JsonObject params)>;

/// The content of a frame of the class "rpc": a worker's request, or its answer to a question of the core.
struct Rpc {
  std::string request_id;
  std::string method;
  qv_sdk::text::JsonObject params;

  static Rpc read(qv_sdk::Message frame);
};

/// Sends the worker exactly one response: the handler's result, or an error if the handler throws or no frame can carry
/// the result. Sends none if the task is cancelled. Doesn't throw for a refusal, nor if the worker has left meanwhile,
/// so the caller can go on reading. Throws std::system_error for a worker that never reads, at
/// `FrameWriter::MAX_QUEUED_BYTES`.
awaitable<void> answer_request(WorkerSession& session, Rpc request, const RpcHandler& handler);

}  // namespace qv_core::ipc
