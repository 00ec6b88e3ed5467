#pragma once

#include "qv_sdk/clock_scale.hpp"
#include "qv_sdk/support/awaitable.hpp"

namespace qv_sdk {

/// Time for coroutines. Whatever backs off, paces or keeps a rhythm is handed one, so that a test can hand it its own.
class Clock {
 public:
  virtual ~Clock() = default;

  /// Since some moment: only the difference between two readings means anything.
  virtual ClockSeconds monotonic() const = 0;

  /// Ends when so much time has passed on this clock, and after one turn of the loop for zero or less. A task that
  /// is cancelled leaves it at once, with `operation_aborted`.
  virtual awaitable<void> sleep(ClockSeconds time) = 0;
};

/// Real time at a constant factor.
class ScaledClock : public Clock {
 public:
  /// Throws std::invalid_argument unless the factor is positive and finite.
  explicit ScaledClock(double scale);

  double scale() const { return scale_; }

  ClockSeconds monotonic() const override;
  awaitable<void> sleep(ClockSeconds time) override;

 private:
  double scale_;
};

/// The clock of this process, at `clock_scale()`. Any thread and any loop may use it.
Clock& system_clock();

}  // namespace qv_sdk
