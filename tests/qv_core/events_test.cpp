/*
 * Checks that a Broadcaster cuts off a listener that falls behind, and that one throwing callback
 * doesn't keep the others from running.
 */
#include "qv_core/events.hpp"

#include <gtest/gtest.h>

#include "tests/qv_sdk/logged.hpp"

namespace qv_core {
namespace {

TEST(Broadcaster, QueueOverflow) {
  Broadcaster events;
  Listener keeping_up = events.join();
  Listener slow = events.join();
  events.publish(QUEUE_CHANGED, {});
  // This also empties both queues, so the count up to the limit starts at zero.
  EXPECT_EQ(keeping_up.next(), slow.next());
  for (int number = 1; number <= 258; ++number) {
    events.publish(ITEMS_ARRIVED, {{"up_to", number}});
    EXPECT_EQ(keeping_up.next()->payload["up_to"], number);
    // `slow` reads nothing here: 256 events fit, and the 257th overflows its queue. After that
    // next() returns null instead of the events that were waiting.
    EXPECT_EQ(slow.overflowed(), number > 256);
  }
  EXPECT_EQ(slow.next(), nullptr);
}

TEST(Broadcaster, FailingWatchersAndProviders) {
  LogCapture logged;
  Broadcaster events;
  const auto broken = []() -> std::vector<Event> { throw std::runtime_error("broken"); };
  events.on_join(broken);
  events.on_join([&] { events.publish(QUEUE_OFFERED, {}); });
  events.provide([] { return std::vector<Event>{{RUN_BEGAN, {}}}; });
  events.provide(broken);
  events.provide([] { return std::vector<Event>{{AGENT_STATE, {}}}; });

  // The event published by the second watcher reaches the new listener, so it is already
  // registered when the watchers run.
  EXPECT_EQ(events.join().next()->name, QUEUE_OFFERED);
  const std::vector<Event> state = events.snapshot();
  ASSERT_EQ(state.size(), 2);
  EXPECT_EQ(state.back().name, AGENT_STATE);
  EXPECT_EQ(
      logged.take(),
      "a join watcher failed\nstd::runtime_error: broken\na snapshot provider failed\nstd::runtime_error: broken\n");
}

}  // namespace
}  // namespace qv_core
