#pragma once

#include <string_view>
#include <vector>

#include "qv_core/events.hpp"
#include "qv_core/run/queue.hpp"
#include "qv_sdk/clock.hpp"
#include "qv_sdk/loop/task_group.hpp"

namespace qv_core::run {

inline constexpr ClockSeconds RESTORE_TTL{60.0};  ///< from the first interface that connects

/// Offers a person the queue that the last launch of the core has left. It never starts by itself: somebody who looks
/// at yesterday's files must not find the program downloading again.
class RestoreOffer {
 public:
  /// `tasks` runs the timer that ends the offer.
  RestoreOffer(Broadcaster& events, qv_sdk::Clock& clock, loop::TaskGroup& tasks)
      : events_(events), clock_(clock), tasks_(tasks) {}

  void make(std::vector<QueueEntry> entries);
  bool is_open() const { return !entries_.empty(); }

  /// Withdraws the offer. Returns what was offered.
  std::vector<QueueEntry> withdraw();

  /// Takes one project out of the offer.
  void remove(std::string_view project_id);

  /// Starts the timer that ends the offer, if this is the first interface. The offer may stand for hours before anybody
  /// sees it.
  void note_interface_joined();

  qv_sdk::text::JsonObject payload() const;

 private:
  awaitable<void> expire();

  Broadcaster& events_;
  qv_sdk::Clock& clock_;
  loop::TaskGroup& tasks_;
  std::vector<QueueEntry> entries_;
  bool has_timer_ = false;
};

}  // namespace qv_core::run
