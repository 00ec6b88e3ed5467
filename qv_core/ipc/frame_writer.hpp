#pragma once

#include <cstddef>
#include <deque>
#include <string>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/async_descriptor.hpp"
#include "qv_sdk/protocol.hpp"

namespace qv_core::ipc {

/// Writes frames to the pipe of a worker, in their order and as fast as the worker reads. Sending never blocks.
class FrameWriter {
 public:
  /// Frames are refused while so many bytes are queued: a worker that asks and never reads mustn't fill the memory.
  static constexpr std::size_t MAX_QUEUED_BYTES = 64 << 20;

  FrameWriter(const loop::Executor& executor, qv_sdk::platform::Descriptor end) : pipe_(executor, std::move(end)) {}
  FrameWriter(const FrameWriter&) = delete;
  FrameWriter& operator=(const FrameWriter&) = delete;
  ~FrameWriter() = default;

  /// Throws as `encode_frame` does, and std::system_error if the pipe is broken or closed, or too much is queued. If
  /// the pipe breaks later, the frames that the worker hasn't read are lost, and no caller is told.
  void send_message(qv_sdk::Message message) { send_frame(qv_sdk::encode_frame(std::move(message))); }

  /// Like `send_message`, for one that was encoded elsewhere, since encoding a large message would hold up the loop.
  void send_frame(std::string frame);

  /// Refuses new frames from now on, and closes the pipe after the last one that is queued.
  void finish();

  /// Closes the pipe now, and drops the queued frames.
  void close();

 private:
  void flush();
  void flush_from_loop();

  loop::AsyncDescriptor pipe_;
  std::deque<std::string> queue_;
  std::size_t queued_bytes_ = 0;
  std::size_t written_ = 0;  ///< bytes of the first queued frame that are in the pipe already
  bool is_finished_ = false;
};

}  // namespace qv_core::ipc
