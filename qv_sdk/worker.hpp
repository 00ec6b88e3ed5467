#pragma once

#include <memory>
#include <mutex>

#include "qv_sdk/platform/descriptor.hpp"
#include "qv_sdk/protocol.hpp"

namespace qv_sdk {

/// A worker's two ends of the pipe to the core. Every call may wait for the core. A failure of the pipe itself is a
/// std::system_error, and sending or receiving after `close` a std::invalid_argument.
class WorkerConnection {
 public:
  /// The ends that the core handed over. No program that the plug-in starts gets them: it would keep the pipe open.
  static std::shared_ptr<WorkerConnection> from_env();

  WorkerConnection(platform::Descriptor reader, platform::Descriptor writer)
      : reader_(std::move(reader)), writer_(std::move(writer)) {}

  /// From any thread: each frame arrives whole. A message that `encode_frame` refuses leaves the pipe as it was.
  void send(Message message) { send_frame(encode_frame(std::move(message))); }
  void send_frame(std::string_view frame);

  /// Throws EndOfStream when the core has closed its end, and ProtocolError for what is no frame.
  Message receive();

  /// Waits for a thread that is sending or receiving, rather than pulling the pipe from under it.
  void close();

 private:
  std::mutex reading_;
  platform::Descriptor reader_;
  FrameBuffer received_;

  std::mutex writing_;
  platform::Descriptor writer_;
};

}  // namespace qv_sdk
