#ifndef NDEBUG  // elsewhere nothing is checked

#include "qv_sdk/loop/loop_checker.hpp"

#include <gtest/gtest.h>

#include <thread>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "qv_sdk/transfer/gates.hpp"

namespace qv_sdk::loop {
namespace {

/// Does something forbidden on a loop. All that it makes is destroyed while the loop still runs.
using Misuse = awaitable<void> (*)(EventLoop& loop);

awaitable<void> notify_from_another_thread(EventLoop& /*loop*/) {
  Condition condition;
  condition.notify();
  std::thread([&] { condition.notify(); }).join();
  co_return;
}

awaitable<void> drop_a_task(EventLoop& loop) {
  const Task task(loop.executor(), "a download", sleep(std::chrono::hours(1)));
  co_await yield();
}

awaitable<void> drop_a_group(EventLoop& loop) {
  TaskGroup group(loop.executor(), "the runs");
  group.start(sleep(std::chrono::hours(1)));
  co_await yield();
}

awaitable<void> drop_a_gate(EventLoop& /*loop*/) {
  auto gate = std::make_unique<transfer::CountingGate>(1);
  const transfer::CountingGate::Permit place = co_await gate->acquire();
  gate.reset();
}

awaitable<void> drop_a_pool(EventLoop& loop) {
  auto pool = std::make_unique<ThreadPool>(loop.executor().context());
  TaskGroup users(loop.executor(), "users");
  users.start(pool->run([] { std::this_thread::sleep_for(std::chrono::hours(1)); }));
  co_await sleep(std::chrono::milliseconds(1));
  pool.reset();
}

TEST(LoopChecker, AbortsOnMisuse) {
  struct Case {
    Misuse misuse;
    const char* sentence;
  };
  const Case cases[] = {
      {notify_from_another_thread, "a Condition belongs to the loop of another thread"},
      {drop_a_task, "a download is destroyed while it is busy"},
      {drop_a_group, "the runs is destroyed while it is busy"},
      {drop_a_gate, "a gate is destroyed while it is busy"},
      {drop_a_pool, "the pool is destroyed while it is busy"},
  };
  for (const Case& each : cases) {
    EXPECT_DEATH(
        {
          EventLoop loop;
          loop.run(each.misuse(loop));
        },
        each.sentence);
  }
}

}  // namespace
}  // namespace qv_sdk::loop

#endif
