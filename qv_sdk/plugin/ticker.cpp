/*
 * Polls a run's progress on a thread and passes on only what differs from the last frame. The
 * thread shares ownership of its state, so it may outlive the BoardTicker: the destructor just
 * signals, while `stop` also waits and pushes the final progress.
 */
#include "qv_sdk/plugin/ticker.hpp"

#include "qv_sdk/support/logger.hpp"

namespace qv_sdk::plugin {
namespace {

constexpr Logger LOG("qv_sdk.plugin");

}  // namespace

struct BoardTicker::Shared {
  std::function<Message()> frame;
  std::shared_ptr<OutboundBuffer> buffer;
  Notification stop{};
  std::mutex mutex{};  ///< needed if `stop` has given up on a slow thread, which then pushes at the same time
  Message last{};

  void push() {
    // Called before the lock is taken, so a slow call on the thread can't hold up the last push by
    // `stop`.
    Message now = frame();
    const std::lock_guard lock(mutex);
    if (now != last) {
      buffer->set_progress(now);
      last = std::move(now);
    }
  }

  void run() {
    try {
      while (!stop.wait(PROGRESS_INTERVAL)) {
        push();
      }
    } catch (const std::exception& error) {
      LOG.warning("progress is no longer sent: {}", error.what());
    }
  }
};

BoardTicker::BoardTicker(std::function<Message()> frame, std::shared_ptr<OutboundBuffer> buffer)
    : shared_(std::make_shared<Shared>(std::move(frame), std::move(buffer))),
      thread_("qv-board", std::bind_front(&Shared::run, shared_)) {}

BoardTicker::~BoardTicker() { shared_->stop.notify(); }

void BoardTicker::stop() {
  shared_->stop.notify();
  thread_.wait(STOP_TIMEOUT);
  // Catches changes since the last tick; if there are none, the comparison in `push` keeps it
  // silent.
  shared_->push();
}

}  // namespace qv_sdk::plugin
