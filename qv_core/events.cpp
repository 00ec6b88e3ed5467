/*
 * Passes each published event to the listeners registered at that moment. Each has its own bounded
 * queue, so a slow reader doesn't hold up the publisher or the others.
 */
#include "qv_core/events.hpp"

#include <algorithm>

#include "qv_sdk/support/logger.hpp"

namespace qv_core {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.events");

}  // namespace

Listener::Listener(Broadcaster& broadcaster, std::string locale)
    : broadcaster_(broadcaster), locale_(std::move(locale)) {
  broadcaster_.listeners_.insert(this);
  // Runs after the registration, so events that a watcher publishes reach this listener too.
  for (const auto& watcher : broadcaster_.on_join_) {
    try {
      watcher();
    } catch (...) {
      LOG.because(std::current_exception()).error("a join watcher failed");
    }
  }
}

Listener::~Listener() { broadcaster_.listeners_.erase(this); }

void Listener::offer(const std::shared_ptr<const Event>& event) {
  if (overflowed_) {
    return;
  }
  // A full queue is dropped whole and takes no more events, so the reader isn't given a stream
  // with a gap. wait() only looks at the queue; until_overflowed() reports this end.
  if (queue_.size() == QUEUE_DEPTH) {
    overflowed_ = true;
    queue_.clear();
    overflow_.notify();
    return;
  }
  queue_.push_back(event);
  arrival_.notify();
}

std::shared_ptr<const Event> Listener::next() {
  if (queue_.empty()) {
    return nullptr;
  }
  std::shared_ptr<const Event> oldest = std::move(queue_.front());
  queue_.pop_front();
  return oldest;
}

awaitable<bool> Listener::wait(loop::Deadline deadline) {
  return arrival_.wait([this] { return !queue_.empty(); }, deadline);
}

awaitable<void> Listener::until_overflowed() {
  co_await overflow_.wait([this] { return overflowed_; });
}

void Broadcaster::publish(std::string_view name, qv_sdk::text::JsonObject payload) {
  // All queues share this one event, so the payload isn't copied per listener.
  const auto event = std::make_shared<const Event>(Event{name, std::move(payload)});
  for (Listener* listener : listeners_) {
    listener->offer(event);
  }
}

std::vector<Event> Broadcaster::snapshot() const {
  std::vector<Event> events;
  for (const SnapshotProvider& provider : providers_) {
    try {
      // A provider that throws loses only its own events.
      std::ranges::move(provider(), std::back_inserter(events));
    } catch (...) {
      LOG.because(std::current_exception()).error("a snapshot provider failed");
    }
  }
  return events;
}

}  // namespace qv_core
