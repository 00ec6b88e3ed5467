/*
 * Hands frames from the threads that produce them to one sending thread. Producers encode a
 * message before they take the lock, then put it in its lane. Records pass through an open batch,
 * which joins the durable lane as one frame when it is sealed. The sending loop sleeps until
 * something is due, takes it out under the lock and sends it without the lock, so a slow pipe
 * doesn't keep producers from the buffer. `has_work_` wakes the sender, `has_room_` the blocked
 * producers.
 */
#include "qv_sdk/channel.hpp"

#include <algorithm>
#include <iterator>

#include "qv_sdk/support/logger.hpp"

namespace qv_sdk {
namespace {

constexpr Logger LOG("qv_sdk.channel");

constexpr RealSeconds AT_ONCE{0};

void drain(OutboundBuffer& buffer, const WorkerChannel::Send& send) {
  // `closed` stays false until the lanes are empty too, so what is left at closing time is still
  // sent.
  while (!buffer.closed()) {
    buffer.wait_for_work();
    for (const std::string& frame : buffer.take()) {
      send(frame);
    }
  }
}

}  // namespace

void OutboundBuffer::add_state(text::JsonObject record) {
  const std::string element = batch_.encode_element(std::move(record));
  std::unique_lock lock(mutex_);
  has_room_.wait(lock, [this] { return has_room(); });
  add_element(element);
}

void OutboundBuffer::add_durable(Message message) {
  std::string frame = encode_plugin_value(std::move(message));
  std::unique_lock lock(mutex_);
  has_room_.wait(lock, [this] { return has_room(); });
  add_frame(std::move(frame));
}

bool OutboundBuffer::try_add_state(const text::Json& record) {
  const std::string element = batch_.encode_element(record);
  const std::lock_guard lock(mutex_);
  const bool is_accepted = has_room();
  if (is_accepted) {
    add_element(element);
  }
  return is_accepted;
}

bool OutboundBuffer::try_add_durable(Message message) {
  std::string frame = encode_plugin_value(std::move(message));
  const std::lock_guard lock(mutex_);
  const bool is_accepted = has_room();
  if (is_accepted) {
    add_frame(std::move(frame));
  }
  return is_accepted;
}

void OutboundBuffer::add_element(const std::string& element) {
  // Closing makes `has_room` true, so a producer that `abandon` unblocks gets this far. Nothing
  // would ever send its record.
  if (is_abandoned_) {
    return;
  }
  if (!batch_.has_room_for(element)) {
    seal_batch();
  }
  // Only the first record of a batch and the last change what is due. The others would wake the sending thread in vain.
  if (batch_.count() == 0) {
    batch_opened_at_ = policy_.clock();
    has_work_.notify_all();
  }
  batch_.add(element);
  if (batch_.count() >= policy_.batch_size) {
    seal_batch();
  }
}

void OutboundBuffer::add_frame(std::string frame) {
  if (!is_abandoned_) {
    durable_.push_back(std::move(frame));
    has_work_.notify_all();
  }
}

void OutboundBuffer::add_relay(Message message) {
  std::string frame = encode_plugin_value(std::move(message));
  const std::lock_guard lock(mutex_);
  relay_.push_back(std::move(frame));
  // With a limit of 8, the ninth relay pushes out the first.
  if (relay_.size() > policy_.relay_limit) {
    relay_.pop_front();
    ++relay_evicted_;
  }
  has_work_.notify_all();
}

void OutboundBuffer::set_progress(Message message) {
  std::string frame = encode_plugin_value(std::move(message));
  const std::lock_guard lock(mutex_);
  // If a frame was already waiting, the new one inherits its due time, which depends on the last
  // sending. The sender needn't wake for that.
  if (std::exchange(progress_, std::move(frame))) {
    ++progress_evicted_;
  } else {
    has_work_.notify_all();
  }
}

void OutboundBuffer::flush_records() {
  const std::lock_guard lock(mutex_);
  seal_batch();
}

void OutboundBuffer::close() {
  const std::lock_guard lock(mutex_);
  is_closed_ = true;
  seal_batch();
  has_room_.notify_all();
  has_work_.notify_all();
}

void OutboundBuffer::abandon() {
  {
    const std::lock_guard lock(mutex_);
    // Set before `close` releases the blocked producers, so that their messages are dropped
    // instead of queued. The block ends here because `close` locks the same mutex, which isn't
    // recursive.
    is_abandoned_ = true;
  }
  close();
  // After closing, everything is due, so this empties all lanes. The frames are thrown away.
  take();
}

std::vector<std::string> OutboundBuffer::take() {
  const std::lock_guard lock(mutex_);
  const RealSeconds now = policy_.clock();
  // An empty optional equals no duration, so a lane without content isn't due.
  const bool has_progress = time_to_progress(now) == AT_ONCE;
  // Progress must not overtake the record of a file that has landed: that file would be neither in flight nor done.
  if (has_progress || time_to_batch(now) == AT_ONCE) {
    seal_batch();
  }
  std::vector<std::string> frames = std::exchange(durable_, {});
  std::ranges::move(relay_, std::back_inserter(frames));
  relay_.clear();
  if (has_progress) {
    frames.push_back(*std::exchange(progress_, std::nullopt));
    progress_sent_at_ = now;
  }
  // The durable lane is empty now, so several producers may go on, not just one.
  has_room_.notify_all();
  return frames;
}

std::optional<RealSeconds> OutboundBuffer::due_in() const {
  const std::lock_guard lock(mutex_);
  return time_to_work();
}

void OutboundBuffer::wait_for_work() {
  std::unique_lock lock(mutex_);
  // The lock is held from this reading until the wait begins, so no message can slip in between
  // without waking the thread. Waking too early does no harm: `take` then returns nothing and
  // `drain` goes round again.
  const std::optional<RealSeconds> due = time_to_work();
  if (!due) {
    has_work_.wait(lock);
  } else if (*due > AT_ONCE) {
    has_work_.wait_for(lock, to_duration(*due));
  }
}

bool OutboundBuffer::closed() const {
  const std::lock_guard lock(mutex_);
  return is_closed_ && durable_.empty() && batch_.count() == 0 && relay_.empty() && !progress_;
}

void OutboundBuffer::seal_batch() {
  if (batch_.count() > 0) {
    durable_.push_back(batch_.finish());
    has_work_.notify_all();
  }
}

std::optional<RealSeconds> OutboundBuffer::time_to_batch(RealSeconds now) const {
  if (batch_.count() == 0) {
    return std::nullopt;
  }
  // A batch opened 0.3 seconds ago with an interval of 0.5 is due in 0.2. An overdue one gives
  // exactly zero, which `take` compares with.
  return is_closed_ ? AT_ONCE : std::max(AT_ONCE, policy_.batch_interval - (now - batch_opened_at_));
}

std::optional<RealSeconds> OutboundBuffer::time_to_progress(RealSeconds now) const {
  if (!progress_) {
    return std::nullopt;
  }
  // The first progress is due at once. If the last went out 0.1 seconds ago, the next is due in
  // 0.15.
  return is_closed_ || !progress_sent_at_ ? AT_ONCE : std::max(AT_ONCE, PROGRESS_INTERVAL - (now - *progress_sent_at_));
}

std::optional<RealSeconds> OutboundBuffer::time_to_work() const {
  // A closed buffer counts as due even when it is empty. Otherwise `drain` could sleep for good
  // instead of noticing the end.
  if (!durable_.empty() || !relay_.empty() || is_closed_) {
    return AT_ONCE;
  }
  const RealSeconds now = policy_.clock();
  const std::optional<RealSeconds> batch = time_to_batch(now);
  const std::optional<RealSeconds> progress = time_to_progress(now);
  // An empty optional is less than any value, so `min` may be used only if both are set.
  return batch && progress ? std::min(batch, progress) : batch ? batch : progress;
}

// The thread's function holds its own reference to the buffer, since it may run on after the
// channel is gone. It copies `buffer_`, which must therefore be declared before `thread_`.
WorkerChannel::WorkerChannel(Send send, std::function<void()> on_failure, BufferPolicy policy)
    : buffer_(std::make_shared<OutboundBuffer>(std::move(policy))),
      thread_("qv-channel", [buffer = buffer_, send = std::move(send), on_failure = std::move(on_failure)] {
        try {
          drain(*buffer, send);
        } catch (const std::exception& error) {
          LOG.warning("nothing more reaches the core: {}", error.what());
          on_failure();  // first, so that a producer that `abandon` unblocks finds out why
          buffer->abandon();
        }
      }) {}

void WorkerChannel::close() {
  buffer_->close();
  thread_.wait();
}

}  // namespace qv_sdk
