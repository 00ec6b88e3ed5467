/*
 * Connects a plug-in's worker to the core: one thread sends, one reads, and both share the queue
 * and the state with the Runtime. Their functions hold shared pointers, so these objects live as
 * long as a thread needs them.
 */
#include "qv_sdk/plugin/runtime.hpp"

#include "qv_sdk/commands.hpp"
#include "qv_sdk/platform/process.hpp"
#include "qv_sdk/version.hpp"

namespace qv_sdk::plugin {
namespace {

WorkerChannel::Send after_handshake(const std::shared_ptr<WorkerConnection>& connection) {
  // Runs while the arguments of `channel_` are made, so the handshake precedes whatever the
  // channel sends, and a failure leaves no thread behind.
  connection->send(messages::handshake(VERSION, platform::process_id()));
  return std::bind_front(&WorkerConnection::send_frame, connection);
}

}  // namespace

Runtime::Runtime(const std::shared_ptr<WorkerConnection>& connection)
    : channel_(after_handshake(connection),
               [commands = commands_, state = state_] {
                 state->request_stop();
                 commands->end();
               }),
      reader_("qv-reader",
              [connection, commands = commands_, state = state_] { read_loop(*connection, *commands, *state); }) {}

void Runtime::answer(const Message& question, text::JsonObject params) {
  buffer()->add_durable(commands::answer_to(question, std::move(params)));
  buffer()->flush_records();
}

}  // namespace qv_sdk::plugin
