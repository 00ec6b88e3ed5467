#pragma once

#include <cstddef>
#include <cstdint>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/loop/watched.hpp"
#include "qv_sdk/protocol.hpp"

namespace qv_core::ipc {

/// The core's end of the pipe from a worker, for one reading task at a time. It reads only when it is asked for a
/// frame, so a worker that says more than the core can deal with is slowed down by its pipe.
class FrameReader {
 public:
  FrameReader(const loop::Executor& executor, qv_sdk::platform::Descriptor end) : pipe_(executor, std::move(end)) {}
  FrameReader(const FrameReader&) = delete;
  FrameReader& operator=(const FrameReader&) = delete;
  ~FrameReader() = default;

  /// Answers whether a frame or the end has come by the deadline. It always lets the loop take a turn, since a thousand
  /// frames may be there at once. Cancelling it loses nothing.
  awaitable<bool> wait(loop::Deadline deadline);

  /// What `wait` has found. Throws as `FrameBuffer` does.
  qv_sdk::Message read_message() { return frames_.read_message(); }

  /// Whether that would hold the loop for long, so that `qv_sdk::decode_body` of `take_body` belongs in a pool.
  bool is_large() const { return frames_.next_length() > LARGE; }
  std::string take_body() { return frames_.take_body(); }

  /// The worker is gone, and all that it wrote is in the pipe. The stream ends after that, even if a process that the
  /// worker has forked keeps the pipe open, or goes on writing to it.
  void end_when_empty();

  /// The stream ends here for the reader. Whatever still comes is read and dropped, so that the worker can leave.
  void discard_the_rest();

  void close();

 private:
  static constexpr std::size_t LARGE = 1 << 18;  ///< bytes

  enum class Stage { OPEN, LAST_BYTES, ENDED };

  bool fill();
  void skim();
  void enter(Stage stage);

  loop::Watched pipe_;
  qv_sdk::FrameBuffer frames_;
  Stage stage_ = Stage::OPEN;
  std::size_t last_bytes_ = SIZE_MAX;  ///< that are still to be read
  bool is_watching_ = false;
  loop::Condition stirred_;
};

}  // namespace qv_core::ipc
