#pragma once

#include <memory>
#include <optional>

#include "qv_sdk/channel.hpp"
#include "qv_sdk/plugin/reader.hpp"

/// The threads around a plug-in in its worker. They need the interpreter only to call a hook that the plug-in has set,
/// such as its relay handler. The plug-in has the main thread, where `python/package/plugin.py` takes the commands one
/// by one and calls it.
namespace qv_sdk::plugin {

class Runtime {
 public:
  /// Sends the handshake, and throws if it can't. Then starts the threads "qv-channel" and "qv-reader".
  explicit Runtime(const std::shared_ptr<WorkerConnection>& connection);

  const std::shared_ptr<OutboundBuffer>& buffer() const { return channel_.buffer(); }

  /// Blocks until there is a command. Returns `std::nullopt` once the pipe to or from the core has ended, and all
  /// earlier commands are taken.
  std::optional<Message> next_command() { return commands_->next(); }

  /// Sets the context of the current command; null after it.
  void set_context(std::shared_ptr<ProbeContext> context) { state_->set(std::move(context)); }

  /// Answers a question of the core. Throws as `OutboundBuffer::add_durable` does, and sends nothing then.
  void answer(const Message& question, text::JsonObject params);

  /// Blocks until the rest is sent, as `WorkerChannel::close` does. The reader goes on until the core closes its end.
  void close() { channel_.close(); }

 private:
  std::shared_ptr<CommandQueue> commands_ = std::make_shared<CommandQueue>();
  std::shared_ptr<ReaderState> state_ = std::make_shared<ReaderState>();
  WorkerChannel channel_;
  DetachedThread reader_;
};

}  // namespace qv_sdk::plugin
