#pragma once

#include <cstddef>
#include <cstdint>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/async_descriptor.hpp"
#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/protocol.hpp"

namespace qv_core::ipc {

/// Reads frames from the pipe of a worker, for one task at a time. It reads only while that task waits for a frame, so
/// a worker that says more than the core can deal with is slowed down by its full pipe.
class FrameReader {
 public:
  FrameReader(const loop::Executor& executor, qv_sdk::platform::Descriptor end) : pipe_(executor, std::move(end)) {}
  FrameReader(const FrameReader&) = delete;
  FrameReader& operator=(const FrameReader&) = delete;
  ~FrameReader() = default;

  /// Returns false if neither a frame nor the end of the stream has come by the deadline. Always lets other tasks run
  /// first, since a thousand frames may be there at once. No frame is lost if this is cancelled.
  awaitable<bool> wait(loop::Deadline deadline);

  /// Returns the frame that `wait` has found. Throws as `FrameBuffer::read_message` does, at the end of the stream too.
  qv_sdk::Message read_message() { return frames_.read_message(); }

  /// Returns whether `read_message` would hold up the loop. Then decode `take_body()` in a pool instead.
  bool is_large() const { return frames_.next_length() > LARGE; }
  std::string take_body() { return frames_.take_body(); }

  /// Ends the stream after the bytes that are in the pipe now. Call it once the worker has ended: a process that the
  /// worker has forked may keep the pipe open, or go on writing to it.
  void end_when_empty();

  /// Ends the stream for the reader now. Bytes that still come are read and dropped, so that the worker doesn't block
  /// on a full pipe and can leave.
  void discard_rest();

  void close();

 private:
  static constexpr std::size_t LARGE = 1 << 18;  ///< bytes

  enum class Stage { OPEN, LAST_BYTES, ENDED };

  bool fill();
  void discard_input();
  void set_stage(Stage stage);

  loop::AsyncDescriptor pipe_;
  qv_sdk::FrameBuffer frames_;
  Stage stage_ = Stage::OPEN;
  std::size_t last_bytes_ = SIZE_MAX;  ///< still to be read in the stage LAST_BYTES
  bool is_watching_ = false;
  loop::Condition wakeup_;
};

}  // namespace qv_core::ipc
