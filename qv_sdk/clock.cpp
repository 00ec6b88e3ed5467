#include "qv_sdk/clock.hpp"

#include <algorithm>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/this_coro.hpp>
#include <ctime>

#include "qv_sdk/text/real.hpp"

namespace qv_sdk {

namespace asio = boost::asio;

namespace {

/// No timer counts the time for which the machine has slept, so a long wait is made of short ones.
class BoottimeClock final : public ScaledClock {
 public:
  using ScaledClock::ScaledClock;

  ClockSeconds monotonic() const override {
    timespec now{};
    clock_gettime(CLOCK_BOOTTIME, &now);
    const RealSeconds real = std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec);
    return ClockSeconds(real.count() / scale());
  }

  awaitable<void> sleep(ClockSeconds time) override {
    constexpr ClockSeconds CHECK_INTERVAL(60);
    const ClockSeconds end = monotonic() + time;
    do {
      co_await ScaledClock::sleep(std::min(end - monotonic(), CHECK_INTERVAL));
    } while (monotonic() < end);
  }
};

}  // namespace

ScaledClock::ScaledClock(double scale) : scale_(scale) { check_scale(scale, text::write_real(scale)); }

ClockSeconds ScaledClock::monotonic() const { return ClockSeconds(real_monotonic().count() / scale_); }

awaitable<void> ScaledClock::sleep(ClockSeconds time) {
  asio::steady_timer timer(co_await asio::this_coro::executor);
  timer.expires_after(to_duration(in_real_time(time, scale_)));
  co_await timer.async_wait(USE_AWAITABLE);
}

Clock& system_clock() {
  static Clock& clock = *new ScaledClock(clock_scale());  // never destroyed: a thread may outlast `main`
  return clock;
}

Clock& boottime_clock() {
  static Clock& clock = *new BoottimeClock(clock_scale());
  return clock;
}

}  // namespace qv_sdk
