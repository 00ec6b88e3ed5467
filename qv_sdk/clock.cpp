#include "qv_sdk/clock.hpp"

#include <boost/asio/steady_timer.hpp>
#include <boost/asio/this_coro.hpp>

#include "qv_sdk/text/real.hpp"

namespace qv_sdk {

namespace asio = boost::asio;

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

}  // namespace qv_sdk
