#pragma once

#include <memory>
#include <optional>

#include "qv_sdk/channel.hpp"
#include "qv_sdk/plugin/reader.hpp"

/// What runs around a plug-in in its worker, and never needs the interpreter. The plug-in has the main thread, where
/// `python/package/plugin.py` takes the commands one by one and calls it.
namespace qv_sdk::plugin {

class Runtime {
 public:
  /// Sends the handshake, and fails as that does. Then it starts the threads "qv-channel" and "qv-reader".
  explicit Runtime(const std::shared_ptr<WorkerConnection>& connection);

  const std::shared_ptr<OutboundBuffer>& buffer() const { return channel_.buffer(); }

  /// Waits for a command. Nothing once the core is gone, in either direction, and all that came before is taken.
  std::optional<Message> next_command() { return commands_->next(); }

  /// The context of the command in hand; null after it.
  void set_live(std::shared_ptr<ProbeContext> context) { state_->set(std::move(context)); }

  /// Throws as `OutboundBuffer::add_durable` does, and then has sent nothing.
  void answer(const Message& question, text::JsonObject params);

  /// Sends what is left. The reader goes on until the core closes its end.
  void close() { channel_.close(); }

 private:
  std::shared_ptr<CommandQueue> commands_ = std::make_shared<CommandQueue>();
  std::shared_ptr<ReaderState> state_ = std::make_shared<ReaderState>();
  WorkerChannel channel_;
  Daemon reader_;
};

}  // namespace qv_sdk::plugin
