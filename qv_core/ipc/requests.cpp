/*
 * Turns a worker's frame into an `Rpc`, lets the handler work on it, and sends back the result or
 * the text of the exception.
 */
#include "qv_core/ipc/requests.hpp"

#include "qv_sdk/text/utf8.hpp"

namespace qv_core::ipc {

namespace text = qv_sdk::text;

Rpc Rpc::read(qv_sdk::Message frame) {
  return {to_text(frame["request_id"]), to_text(frame["method"]),
          text::or_empty<text::JsonObject>(frame.move_out("params"))};
}

awaitable<void> answer_request(WorkerSession& session, Rpc request, const RpcHandler& handler) {
  qv_sdk::commands::RpcResult response{std::move(request.request_id)};
  try {
    response.result = co_await handler(std::move(request.method), std::move(request.params));
    session.send_unless_gone(response);
    co_return;
  } catch (const std::exception& error) {
    response.error = text::replace_invalid(error.what());  // it may name a file
  }
  // Stands after the `catch`, where `co_await` isn't allowed. A cancelled handler may end up here
  // too, and mustn't be answered.
  loop::throw_if_cancelled(co_await boost::asio::this_coro::cancellation_state);
  session.send_unless_gone(response);
}

}  // namespace qv_core::ipc
