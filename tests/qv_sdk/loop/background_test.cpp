#include "qv_sdk/loop/background.hpp"

#include <gtest/gtest.h>

#include <boost/asio/detached.hpp>

#include "qv_sdk/loop/closing.hpp"
#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/support/notification.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/qv_sdk/loop/on_loop.hpp"
#include "tests/qv_sdk/test_clock.hpp"
#include "tests/refusal.hpp"

namespace qv_sdk::loop {
namespace {

using namespace std::chrono_literals;

awaitable<void> fail(std::string why) {
  throw std::runtime_error(why);
  co_return;
}

/// Starts the work as a task, lets it begin, and stops it. Returns its failure, and then what was logged.
std::string result_of_stopping(const std::function<awaitable<void>(ThreadPool&)>& work, RealSeconds ceiling) {
  LogCapture logged;
  EventLoop loop;
  const std::string failure = refusal<std::runtime_error>([&] {
    loop.run([&]() -> awaitable<void> {
      Task task(loop.executor(), "update-check", work(loop.pool()));
      co_await sleep(300ms);
      co_await stop_background(task, ceiling);
    }());
  });
  return failure + '\n' + logged.take();
}

TEST(StopBackground, RepeatsCancelUntilCeiling) {
  EXPECT_EQ(result_of_stopping([](auto&) { return ignore_cancellation(3); }, 15s), "(not refused)\n");
  EXPECT_EQ(result_of_stopping([](auto&) { return fail("died days ago"); }, 15s), "died days ago\n");
  EXPECT_EQ(result_of_stopping([](auto&) { return ignore_cancellation(1000); }, 1s),
            "(not refused)\nupdate-check did not stop 1 s after it was cancelled; left behind\n");
}

TEST(StopBackground, DoesNotWaitForBlockedThreads) {
  const auto awake = std::make_shared<Notification>();
  const auto ask_twice = [&](ThreadPool& pool) -> awaitable<void> {
    const auto ask = [awake] { awake->wait(1h); };
    co_await race(pool.run(ask), sleep(100ms));
    co_await pool.run([] {});  // other work isn't held up
    co_await pool.run(ask);
  };
  EXPECT_EQ(result_of_stopping(ask_twice, 15s), "(not refused)\n2 of the pool's threads did not finish; left behind\n");
  awake->notify();
}

TEST(StopBackground, ClosesTaskGroup) {
  EventLoop loop;
  TaskGroup group(loop.executor(), "covers");
  std::optional<bool> is_successor_started;
  const auto start_successor = [&]() -> awaitable<void> {
    is_successor_started = group.start(sleep(1h));
    co_return;
  };
  loop.run([&]() -> awaitable<void> {
    EXPECT_TRUE(group.start(finally(sleep(1h), start_successor)));
    co_await sleep(1ms);
    co_await stop_background(group);
  }());
  EXPECT_EQ(is_successor_started, false);
  EXPECT_TRUE(group.done());
}

TEST(PeriodicTask, ContinuesAfterFailureAndWakes) {
  LogCapture logged;
  boost::asio::io_context context;
  TestClock clock(context);
  std::vector<double> calls;
  PeriodicTask periodic("engine-update", clock, [&]() -> awaitable<ClockSeconds> {
    calls.push_back(clock.monotonic().count());
    if (calls.size() == 2) {  // as a request does at its own time-out
      throw boost::system::system_error(boost::asio::error::operation_aborted);
    }
    co_return ClockSeconds(1000);
  });
  periodic.start(context.get_executor());
  periodic.start(context.get_executor());
  clock.advance(1500);
  periodic.wake();
  clock.advance(1200);
  co_spawn(context, periodic.stop(), boost::asio::detached);
  clock.advance(5000);
  EXPECT_EQ(calls, (std::vector<double>{0, 1000, 1060, 1500, 2500}));
  EXPECT_TRUE(logged.take().starts_with("a turn of engine-update failed\n"));
}

TEST(CloseInOrder, RunsAllStepsAfterFailure) {
  LogCapture logged;
  EventLoop loop;
  auto closing = close_in_order({{"one", [] { return fail("first"); }}, {"two", [] { return fail("second"); }}});
  EXPECT_EQ(refusal<std::runtime_error>([&] { loop.run(std::move(closing)); }), "first");
  EXPECT_EQ(logged.take(),
            "closing one failed\nstd::runtime_error: first\nclosing two failed\nstd::runtime_error: second\n");
}

}  // namespace
}  // namespace qv_sdk::loop
