#pragma once

#include <functional>
#include <string>

#include "qv_core/ipc/session.hpp"

/// How a worker's request is answered, whatever the worker is for. Which methods it may call is its handler's business.
namespace qv_core::ipc {

/// Answers a worker's request, or refuses it by failing: the worker gets the error's text.
using RpcHandler = std::function<awaitable<qv_sdk::text::Json>(std::string method, qv_sdk::text::JsonObject params)>;

/// What a frame of the class "rpc" holds: a worker's request, or its answer to a question of the core's.
struct Rpc {
  std::string request_id;
  std::string method;
  qv_sdk::text::JsonObject params;

  static Rpc read(qv_sdk::Message frame);
};

/// Gives the request exactly one answer: the handler's result, or why there is none, be it that no frame could carry
/// it. A task that is cancelled answers nothing. Neither a refusal nor a worker that has left meanwhile is a failure,
/// so the caller goes on reading; a worker that asks and never reads is one, at `FrameWriter::MOST_WAITING`.
awaitable<void> answer_request(WorkerSession& session, Rpc request, const RpcHandler& handler);

}  // namespace qv_core::ipc
