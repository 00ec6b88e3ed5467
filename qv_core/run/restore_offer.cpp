/*
 * Keeps the offered queue in order and publishes it under QUEUE_OFFERED when it changes; an offer
 * ends when it is withdrawn, when its last project is removed, or when the timer of the first
 * interface runs out.
 */
#include "qv_core/run/restore_offer.hpp"

#include <algorithm>

namespace qv_core::run {

using qv_sdk::text::array_of;
using qv_sdk::text::JsonObject;

void RestoreOffer::make(std::vector<QueueEntry> entries) {
  entries_ = std::move(entries);
  std::ranges::sort(entries_, is_before);
  if (is_open()) {
    events_.publish(QUEUE_OFFERED, payload());
  }
}

std::vector<QueueEntry> RestoreOffer::withdraw() {
  std::vector<QueueEntry> offered = std::exchange(entries_, {});
  if (!offered.empty()) {
    events_.publish(QUEUE_OFFERED, payload());
  }
  return offered;
}

void RestoreOffer::remove(std::string_view project_id) {
  if (std::erase_if(entries_, [&](const QueueEntry& entry) { return entry.project_id == project_id; }) > 0) {
    events_.publish(QUEUE_OFFERED, payload());
  }
}

void RestoreOffer::note_interface_joined() {
  // The flag is exchanged only while an offer is open, so an interface that joins without one
  // doesn't use up the single timer.
  if (is_open() && !std::exchange(has_timer_, true)) {
    tasks_.start(expire());
  }
}

awaitable<void> RestoreOffer::expire() {
  co_await clock_.sleep(RESTORE_TTL);
  withdraw();
}

JsonObject RestoreOffer::payload() const {
  return {{"project_ids", array_of(entries_, &QueueEntry::project_id)}, {"count", entries_.size()}};
}

}  // namespace qv_core::run
