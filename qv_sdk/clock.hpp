#pragma once

#include "qv_sdk/clock_scale.hpp"
#include "qv_sdk/support/awaitable.hpp"

namespace qv_sdk {

/// Time for coroutines. Code that backs off, paces or keeps a rhythm is given a Clock, so that a test can give it its
/// own.
class Clock {
 public:
  virtual ~Clock() = default;

  /// Returns the time since an arbitrary moment. Only the difference between two readings means anything.
  virtual ClockSeconds monotonic() const = 0;

  /// Returns when `time` has passed on this clock; for zero or less, after one iteration of the loop. If the task is
  /// cancelled, throws `operation_aborted` at once.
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

/// The clock of this process, at `clock_scale()`. Thread-safe.
Clock& system_clock();

/// The same clock, but it goes on while the machine sleeps: for a time that somebody else has named, such as a site's
/// pause. Returns from `sleep` up to a minute late if the machine has slept meanwhile.
Clock& boottime_clock();

}  // namespace qv_sdk
