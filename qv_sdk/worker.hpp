#pragma once

#include <memory>
#include <mutex>

#include "qv_sdk/platform/descriptor.hpp"
#include "qv_sdk/protocol.hpp"

namespace qv_sdk {

/// A worker's connection to the core: its two ends of the pipes. Thread-safe. Every call may block until the core reads
/// or writes. Throws std::system_error if the pipe fails, and std::invalid_argument when used after `close`.
class WorkerConnection {
 public:
  /// Takes over the ends that the core passed to this process, and throws as `read_ipc_fds_from_env` does. Programs
  /// that the plug-in starts don't inherit them: they would keep the pipe open.
  static std::shared_ptr<WorkerConnection> from_env();

  WorkerConnection(platform::Descriptor reader, platform::Descriptor writer)
      : reader_(std::move(reader)), writer_(std::move(writer)) {}

  /// Frames of several threads don't mix. If `encode_frame` throws, nothing is sent.
  void send(Message message) { send_frame(encode_frame(std::move(message))); }
  void send_frame(std::string_view frame);

  /// Blocks until a message has come. Throws EndOfStream when the core has closed its end, and ProtocolError for an
  /// invalid frame.
  Message receive();

  /// Closes both ends. Blocks until no other thread is sending or receiving, so that none loses the pipe meanwhile.
  void close();

 private:
  std::mutex read_mutex_;
  platform::Descriptor reader_;
  FrameBuffer received_;

  std::mutex write_mutex_;
  platform::Descriptor writer_;
};

}  // namespace qv_sdk
