#pragma once

#include <cstddef>
#include <deque>
#include <string>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/watched.hpp"
#include "qv_sdk/protocol.hpp"

namespace qv_core::ipc {

/// The core's end of the pipe to a worker. Frames leave in their order, as fast as the worker takes them; nobody ever
/// waits for that.
class FrameWriter {
 public:
  /// Bytes of waiting frames at which no more are taken: a worker that asks and never reads mustn't fill the memory.
  static constexpr std::size_t MOST_WAITING = 64 << 20;

  FrameWriter(const loop::Executor& executor, qv_sdk::platform::Descriptor end) : pipe_(executor, std::move(end)) {}
  FrameWriter(const FrameWriter&) = delete;
  FrameWriter& operator=(const FrameWriter&) = delete;
  ~FrameWriter() = default;

  /// Throws what `encode_frame` does, and std::system_error when the pipe is broken or closed, or too much is waiting.
  /// A frame that was taken is lost if the pipe breaks before its turn, as one is that lies in the pipe.
  void send_message(qv_sdk::Message message) { send_frame(qv_sdk::encode_frame(std::move(message))); }

  /// The same for a message that was encoded elsewhere, since a large one would hold the loop.
  void send_frame(std::string frame);

  /// Takes no more frames, and closes after the last of those that wait.
  void finish();

  /// Closes the pipe now, and drops the frames that still wait.
  void close();

 private:
  void flush();
  void flush_unattended();

  loop::Watched pipe_;
  std::deque<std::string> waiting_;
  std::size_t waiting_bytes_ = 0;
  std::size_t written_ = 0;  ///< bytes of the first waiting frame
  bool is_finished_ = false;
};

}  // namespace qv_core::ipc
