/*
 * Fans each payload out to one bounded queue per viewer and wakes whoever waits there. Viewers
 * enter and leave the shared audience's set by themselves, through constructor and destructor. An
 * empty `on_change_` doubles as the end mark that `wait` tests.
 */
#include "qv_core/run/audience.hpp"

namespace qv_core::run {

using qv_sdk::text::JsonObject;

Viewer::Viewer(std::shared_ptr<Audience> audience) : audience_(std::move(audience)) {
  audience_->viewers_.insert(this);
  audience_->notify_change();
}

Viewer::~Viewer() {
  audience_->viewers_.erase(this);
  audience_->notify_change();
}

awaitable<bool> Viewer::wait(loop::Deadline deadline) {
  co_await changed_.wait([this] { return !queue_.empty() || is_run_over(); }, deadline);
  // Payloads still queued when the run ends yield true, so a viewer can drain them first.
  co_return !queue_.empty();
}

std::shared_ptr<const JsonObject> Viewer::next() {
  std::shared_ptr<const JsonObject> oldest = std::move(queue_.front());
  queue_.pop_front();
  return oldest;
}

bool Viewer::is_run_over() const { return !audience_->on_change_; }

void Audience::send(JsonObject payload) {
  const auto shared = std::make_shared<const JsonObject>(std::move(payload));
  for (Viewer* const viewer : viewers_) {
    if (viewer->queue_.size() == WATCH_QUEUE_LIMIT) {
      viewer->queue_.pop_front();
    }
    viewer->queue_.push_back(shared);
    viewer->changed_.notify();
  }
}

void Audience::end() {
  on_change_ = nullptr;
  for (Viewer* const viewer : viewers_) {
    viewer->changed_.notify();
  }
}

}  // namespace qv_core::run
