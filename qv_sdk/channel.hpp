#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "qv_sdk/messages.hpp"
#include "qv_sdk/support/detached_thread.hpp"
#include "qv_sdk/support/real_time.hpp"

/// Sends every frame from a worker to the core, except for the handshake. Nothing here needs the interpreter's lock, so
/// a busy plug-in never delays what it has said.
namespace qv_sdk {

inline constexpr RealSeconds PROGRESS_INTERVAL{0.25};  ///< between two frames of progress

struct BufferPolicy {
  std::size_t batch_size = 100;     ///< records in a frame
  RealSeconds batch_interval{0.5};  ///< from a batch's first record until it is sealed
  std::size_t queue_limit = 64;     ///< with so many durable frames in the queue, adding one blocks
  std::size_t relay_limit = 8;      ///< with more relays in the queue, the oldest is dropped
  std::function<RealSeconds()> clock = real_monotonic;
};

/// Queues outgoing messages in three lanes, and decides when each is due. Records, journal lines and requests are
/// durable: they slow the plug-in down rather than get lost. Progress and relays never block: the newest replace the
/// oldest.
///
/// Thread-safe. The functions that add a message encode it at once, and throw std::invalid_argument if that is
/// impossible: the sending thread would have nobody to tell.
class OutboundBuffer {
 public:
  explicit OutboundBuffer(BufferPolicy policy = {}) : policy_(std::move(policy)) {}

  /// These two block while the durable lane is full. `add_state` collects records in an open batch, and a message that
  /// `add_durable` adds meanwhile is sent before them.
  void add_state(text::JsonObject record);
  void add_durable(Message message);

  /// Like the two above, but they never block: they return false if there is no room.
  bool try_add_state(const text::Json& record);
  bool try_add_durable(Message message);

  void add_relay(Message message);
  void set_progress(Message message);

  /// Seals the open batch, so that it is due at once. Doesn't wait for room.
  void flush_records();

  /// From now on, adding never blocks, and all that is in the buffer is due at once.
  void close();

  /// Closes the buffer and drops what is in it. Durable messages that are added later are dropped too, since nothing
  /// sends them any more.
  void abandon();

  /// Removes and returns the encoded frames that are due: the durable ones, then the relays, then the progress. If
  /// progress is due, so is the open batch.
  std::vector<std::string> take();

  /// Returns the time until a frame is due, or `std::nullopt` while the buffer is open and empty.
  std::optional<RealSeconds> due_in() const;

  /// Blocks until a frame is due. May return early.
  void wait_for_work();

  /// Whether the buffer is closed and empty.
  bool closed() const;

  std::size_t progress_evicted() const { return progress_evicted_; }
  std::size_t relay_evicted() const { return relay_evicted_; }

 private:
  // The caller holds `mutex_`.
  bool has_room() const { return durable_.size() < policy_.queue_limit || is_closed_; }
  void add_element(const std::string& element);
  void add_frame(std::string frame);
  void seal_batch();
  std::optional<RealSeconds> time_to_batch(RealSeconds now) const;
  std::optional<RealSeconds> time_to_progress(RealSeconds now) const;
  std::optional<RealSeconds> time_to_work() const;

  const BufferPolicy policy_;
  mutable std::mutex mutex_;
  std::condition_variable has_room_;
  std::condition_variable has_work_;

  std::vector<std::string> durable_;
  FrameBuilder batch_{messages::state({})};
  RealSeconds batch_opened_at_{};
  std::deque<std::string> relay_;
  std::optional<std::string> progress_;
  std::optional<RealSeconds> progress_sent_at_;
  bool is_closed_ = false;
  bool is_abandoned_ = false;
  std::atomic<std::size_t> progress_evicted_ = 0;
  std::atomic<std::size_t> relay_evicted_ = 0;
};

/// Runs the thread "qv-channel", which sends a buffer's frames to the pipe, and sleeps while none is due.
class WorkerChannel {
 public:
  using Send = std::function<void(std::string_view frame)>;

  /// Starts the thread. If `send` throws, the thread logs the error, calls `on_failure`, abandons the buffer and ends.
  /// It may outlive this object, so both functions must own what they use.
  WorkerChannel(Send send, std::function<void()> on_failure, BufferPolicy policy = {});
  WorkerChannel(const WorkerChannel&) = delete;
  WorkerChannel& operator=(const WorkerChannel&) = delete;
  ~WorkerChannel() { buffer_->close(); }

  const std::shared_ptr<OutboundBuffer>& buffer() const { return buffer_; }

  /// Closes the buffer, and blocks until all of it is sent or the pipe is broken. Sets no time limit: a core that waits
  /// for its disk takes nothing meanwhile, and a run would lose its last records and its outcome. The core itself ends
  /// a worker that it won't wait for.
  void close();

 private:
  std::shared_ptr<OutboundBuffer> buffer_;
  DetachedThread thread_;
};

}  // namespace qv_sdk
