#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>
#include <map>
#include <memory>

#include "qv_sdk/clock.hpp"
#include "qv_sdk/support/awaitable.hpp"

/// A clock that stands still until the test moves it, so that an hour's rhythm takes no time and is exact.
///
///   boost::asio::io_context loop;
///   TestClock clock(loop);
///   co_spawn(loop, keep_rhythm(clock), detached);
///   clock.advance(3600);
class TestClock final : public qv_sdk::Clock {
 public:
  explicit TestClock(boost::asio::io_context& loop) : loop_(loop) {}

  qv_sdk::ClockSeconds monotonic() const override { return qv_sdk::ClockSeconds(now_); }
  qv_sdk::awaitable<void> sleep(qv_sdk::ClockSeconds time) override;

  /// Runs the loop while so many seconds pass. Each sleeper wakes exactly when it is due, and all that can run then
  /// does so before the clock moves on. Call it from outside the loop.
  void advance(double seconds);

 private:
  void run_what_is_ready();

  boost::asio::io_context& loop_;
  double now_ = 0;
  std::multimap<double, std::weak_ptr<boost::asio::steady_timer>> sleepers_;  ///< by the time when they are due
};
