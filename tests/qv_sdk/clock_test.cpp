/*
 * Checks sleeping, scaling and cancellation of the clocks, including the TestClock that other
 * tests rely on. Coroutines sleep on a shared io_context, and advance() both moves the test time
 * and runs that loop.
 */
#include "qv_sdk/clock.hpp"

#include <gtest/gtest.h>

#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/use_future.hpp>
#include <thread>
#include <vector>

#include "tests/qv_sdk/test_clock.hpp"

namespace {

namespace asio = boost::asio;
using namespace qv_sdk;

// Clock time and real time may differ in scale, so neither converts silently to the other, nor
// does a bare number to either.
static_assert(!std::is_convertible_v<ClockSeconds, RealSeconds> && !std::is_convertible_v<RealSeconds, ClockSeconds>);
static_assert(!std::is_convertible_v<double, RealSeconds> && !std::is_convertible_v<double, ClockSeconds>);

TEST(Clock, ScaledSleep) {
  asio::io_context loop;
  ScaledClock clock(0.01);
  const RealSeconds real = real_monotonic();
  const ClockSeconds own = clock.monotonic();
  auto slept = co_spawn(loop, clock.sleep(ClockSeconds(8)), asio::use_future);
  loop.run();
  slept.get();
  EXPECT_GT((clock.monotonic() - own).count(), 7.99);
  // Eight seconds at this scale are 0.08 real ones. The wide bound tolerates a slow machine but
  // still fails for an unscaled sleep.
  EXPECT_LT((real_monotonic() - real).count(), 7);
}

TEST(Clock, CancelVeryLongSleep) {
  asio::io_context loop;
  TestClock test_clock(loop);
  for (Clock* const clock : {&system_clock(), static_cast<Clock*>(&test_clock)}) {
    asio::cancellation_signal stop;
    std::optional<std::exception_ptr> ending;
    const auto keep = [&](const std::exception_ptr& error) { ending = error; };
    // The duration is far beyond any 64-bit count of nanoseconds, and must not wrap around and end
    // the sleep early.
    co_spawn(loop, clock->sleep(ClockSeconds(1e300)), asio::bind_cancellation_slot(stop.slot(), keep));
    test_clock.advance(1e6);
    ASSERT_FALSE(ending);

    stop.emit(asio::cancellation_type::terminal);
    // Advancing by nothing still runs the loop, which delivers the cancellation.
    test_clock.advance(0);
    ASSERT_TRUE(ending && *ending);
    EXPECT_THROW(std::rethrow_exception(*ending), boost::system::system_error);
  }
  test_clock.advance(1e301);  // passes the time of a sleeper that no longer exists
}

awaitable<void> beat(Clock& clock, double interval, int times, std::vector<double>& beats) {
  for (; times > 0; --times) {
    co_await clock.sleep(ClockSeconds(interval));
    beats.push_back(clock.monotonic().count());
  }
}

TEST(TestClock, AdvanceWakesSleepersOnTime) {
  asio::io_context loop;
  TestClock clock(loop);
  std::vector<double> beats;
  co_spawn(loop, beat(clock, 600, 9, beats), asio::detached);
  co_spawn(loop, beat(clock, 700, 9, beats), asio::detached);
  co_spawn(loop, beat(clock, -1, 1, beats), asio::detached);
  clock.advance(1799);
  // The negative sleep ends at 0. The others wake at multiples of 600 and 700, and 1800 is one
  // second away.
  EXPECT_EQ(beats, (std::vector<double>{0, 600, 700, 1200, 1400}));
  clock.advance(1);
  EXPECT_EQ(beats.back(), 1800);
}

}  // namespace
