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
#include "qv_sdk/support/daemon.hpp"
#include "qv_sdk/support/real_time.hpp"

/// The way of every frame from a worker to the core, the handshake apart. None of it needs the interpreter, so a
/// plug-in that is busy never delays what it has said.
namespace qv_sdk {

inline constexpr RealSeconds PROGRESS_INTERVAL{0.25};  ///< between two frames of progress
inline constexpr RealSeconds CLOSE_TIMEOUT{5.0};

struct BufferPolicy {
  std::size_t batch_size = 100;     ///< records in a frame
  RealSeconds batch_interval{0.5};  ///< from a batch's first record until it is sealed
  std::size_t queue_limit = 64;     ///< durable frames at which their producers wait
  std::size_t relay_limit = 8;
  std::function<RealSeconds()> clock = real_monotonic;
};

/// Decides what is sent and when, in three lanes. Records, journal lines and requests are durable: they slow the
/// plug-in down rather than get lost. Progress and relays never hold anybody up: the newest push out the oldest.
///
/// Any thread may add. What it brings is encoded there and then, and std::invalid_argument is thrown for what no frame
/// could carry: the sending thread would have nobody to tell.
class OutboundBuffer {
 public:
  explicit OutboundBuffer(BufferPolicy policy = {}) : policy_(std::move(policy)) {}

  /// These two wait while the durable lane is full. A frame leaves before the records that are still in the open batch.
  void add_state(text::JsonObject record);
  void add_durable(Message message);

  /// The same for who must not wait. They answer whether there was room.
  bool try_add_state(const text::Json& record);
  bool try_add_durable(Message message);

  void add_relay(Message message);
  void set_progress(Message message);

  /// Seals the open batch, and doesn't wait for room.
  void flush_records();

  /// From now on nobody waits for room, and progress doesn't wait for its turn.
  void close();

  /// Closes, and drops all that waits or is still to come: nobody will take it.
  void abandon();

  /// The encoded frames that are due: the durable ones, then the relays, then the progress. The latter also makes the
  /// open batch due.
  std::vector<std::string> take();

  /// The time until something is due, or nothing when nothing waits at all.
  std::optional<RealSeconds> due_in() const;

  /// Waits until something is due, and may return early.
  void wait_for_work();

  /// Whether the buffer is closed, and all that it held is taken.
  bool closed() const;

  std::size_t progress_evicted() const { return progress_evicted_; }
  std::size_t relay_evicted() const { return relay_evicted_; }

 private:
  // With the lock held.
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
  GrowingFrame batch_{messages::state({})};
  RealSeconds batch_opened_at_{};
  std::deque<std::string> relay_;
  std::optional<std::string> progress_;
  std::optional<RealSeconds> progress_sent_at_;
  bool is_closed_ = false;
  bool is_abandoned_ = false;
  std::atomic<std::size_t> progress_evicted_ = 0;
  std::atomic<std::size_t> relay_evicted_ = 0;
};

/// The thread "qv-channel", which carries a buffer's frames to the pipe. It sleeps while none is due.
class WorkerChannel {
 public:
  using Send = std::function<void(std::string_view frame)>;

  /// Starts the thread. If `send` fails, that is logged, `on_failure` is called and the buffer is abandoned. Both
  /// functions own what they use.
  WorkerChannel(Send send, std::function<void()> on_failure, BufferPolicy policy = {});
  WorkerChannel(const WorkerChannel&) = delete;
  WorkerChannel& operator=(const WorkerChannel&) = delete;
  ~WorkerChannel() { buffer_->close(); }

  const std::shared_ptr<OutboundBuffer>& buffer() const { return buffer_; }

  /// Waits until the rest is sent, or until the core has taken no frame for `timeout`. One that is merely slow must
  /// not cost a run its last records and its outcome.
  void close(RealSeconds timeout = CLOSE_TIMEOUT);

 private:
  std::shared_ptr<OutboundBuffer> buffer_;
  std::shared_ptr<std::atomic<RealSeconds>> last_sent_at_ = std::make_shared<std::atomic<RealSeconds>>();
  Daemon thread_;
};

}  // namespace qv_sdk
