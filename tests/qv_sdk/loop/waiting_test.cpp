// Cleanup, time limits and conditions, on a TestClock.

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/qv_sdk/test_clock.hpp"

namespace qv_sdk::loop {
namespace {

class Coroutines : public testing::Test {
 protected:
  /// Takes ten seconds, and then fails with `failure` or returns 7.
  awaitable<std::unique_ptr<int>> work(const char* failure = nullptr) {
    co_await clock.sleep(ClockSeconds(10));
    if (failure != nullptr) {
      throw std::runtime_error(failure);
    }
    co_return std::make_unique<int>(7);
  }

  void note(std::string_view what) { events += fmt::format("{} at {}; ", what, (clock.monotonic() - began).count()); }

  /// Notes the failure that `steps` end with, if any.
  awaitable<void> noting(std::function<awaitable<void>()> steps) {
    try {
      co_await steps();
    } catch (const std::exception& error) {
      note(is_cancellation(std::current_exception()) ? "cancelled" : error.what());
    }
  }

  boost::asio::io_context context;
  TestClock clock{context};
  TaskGroup tasks{context.get_executor(), "test"};
  ClockSeconds began;  ///< the times in `events` count from here
  std::string events;
};

TEST_F(Coroutines, FinallyAfterSuccessFailureAndCancel) {
  const struct {
    const char* work_fails = nullptr;
    const char* cleanup_fails = nullptr;
    std::optional<double> cancelled_from;
    std::string events;
    std::string logged;
  } cases[] = {
      {nullptr, nullptr, {}, "ended at 20; 7 at 20; went on at 20; ", ""},
      {"work", nullptr, {}, "ended at 20; work at 20; ", ""},
      {nullptr, "ending", {}, "ending at 20; ", ""},
      {"work", "ending", {}, "work at 20; ", "std::runtime_error: ending"},
      {nullptr, nullptr, 5, "ended at 15; cancelled at 15; ", ""},
      {nullptr, nullptr, 15, "ended at 20; 7 at 20; cancelled at 20; ", ""},
  };
  for (const auto& expected : cases) {
    LogCapture logged;
    began = clock.monotonic();
    tasks.start(noting([&]() -> awaitable<void> {
      const auto value = co_await finally(work(expected.work_fails), [&]() -> awaitable<void> {
        co_await work(expected.cleanup_fails);
        note("ended");
      });
      note(std::to_string(*value));
      co_await yield();
      note("went on");
    }));
    for (clock.advance(expected.cancelled_from.value_or(20)); !tasks.done(); clock.advance(1)) {
      tasks.cancel();
    }
    EXPECT_EQ(std::exchange(events, ""), expected.events);
    EXPECT_THAT(logged.take(), testing::HasSubstr(expected.logged));
  }
}

TEST_F(Coroutines, TimeoutReturnsValueOrNothing) {
  const auto limited = [&](double timeout, const char* failure = nullptr) {
    tasks.start(noting([=, this]() -> awaitable<void> {
      const auto value = co_await with_timeout(work(failure), clock, ClockSeconds(timeout));
      note(value ? std::to_string(**value) : "nothing");
    }));
  };
  limited(9);
  limited(11);
  limited(11, "failed");
  clock.advance(100);
  limited(11);
  clock.advance(1);
  tasks.cancel();
  clock.advance(100);
  EXPECT_EQ(events, "nothing at 9; 7 at 10; failed at 10; cancelled at 101; ");
}

TEST_F(Coroutines, TimeoutWaitsForCleanup) {
  tasks.start(noting([&]() -> awaitable<void> {
    const auto cleanup = [&] { return clock.sleep(ClockSeconds(3)); };
    note(co_await with_timeout(finally(clock.sleep(ClockSeconds(10)), cleanup), clock, ClockSeconds(5)) ? "done"
                                                                                                        : "cut");
  }));
  clock.advance(100);
  EXPECT_EQ(events, "cut at 8; ");
}

TEST_F(Coroutines, WaitForAllOrFirstFailure) {
  const auto all_of = [&](const std::vector<double>& times, double failing) {
    tasks.start(noting([=, this]() -> awaitable<void> {
      std::vector<awaitable<void>> works;
      works.reserve(times.size() + 1);
      for (const double time : times) {
        works.push_back(noting([=, this]() { return clock.sleep(ClockSeconds(time)); }));
      }
      if (failing > 0) {
        works.push_back([](Clock& clock, ClockSeconds time) -> awaitable<void> {
          co_await clock.sleep(time);
          throw std::runtime_error("failed");
        }(clock, ClockSeconds(failing)));
      }
      co_await when_all(std::move(works));
      note("all");
    }));
    clock.advance(10);
  };
  all_of({}, 0);
  all_of({3, 5, 4}, 0);
  all_of({1, 7, 8}, 2);
  EXPECT_EQ(events, "all at 0; all at 15; cancelled at 22; cancelled at 22; failed at 22; ");
}

TEST_F(Coroutines, ConditionWithTimeoutOnClock) {
  Condition gate;
  int places = 0;
  for (const char* name : {"first", "second", "third"}) {
    tasks.start(noting([&, name]() -> awaitable<void> {
      const bool is_in = co_await gate.wait([&] { return places > 0; }, clock, ClockSeconds(3600));
      places -= is_in ? 1 : 0;
      note(fmt::format("{} {}", name, is_in ? "is in" : "gave up"));
    }));
  }
  for (const int freed : {1, 0, 1}) {
    clock.advance(1000);
    places += freed;
    gate.notify();
  }
  clock.advance(1000);
  EXPECT_EQ(events, "first is in at 1000; second is in at 3000; third gave up at 3600; ");
}

}  // namespace
}  // namespace qv_sdk::loop
