#pragma once

#include <algorithm>
#include <chrono>
#include <cmath>
#include <stdexcept>

namespace qv_sdk {

/// Time that no test shortens: for limits on another process, a pipe or a disk. `5s` and `100ms` are of this kind. What
/// paces, backs off or keeps a rhythm counts in `ClockSeconds`. Neither converts to the other implicitly.
using RealSeconds = std::chrono::duration<double>;

/// Returns the time since some fixed moment. Corrections of the wall clock don't affect it.
inline RealSeconds real_monotonic() { return std::chrono::steady_clock::now().time_since_epoch(); }

/// Returns a duration that any timer accepts: at least zero and at most a hundred years, whatever a server asked for.
/// Throws std::invalid_argument for NaN.
inline std::chrono::nanoseconds to_duration(RealSeconds time) {
  // Timers add it to the present in 64 bits of nanoseconds, which end after 292 years.
  constexpr RealSeconds MAX_WAIT = std::chrono::years(100);
  if (std::isnan(time.count())) {
    throw std::invalid_argument("a duration must be a number, got nan");
  }
  // Rounded up, so that a wait is never over before its time.
  return std::chrono::ceil<std::chrono::nanoseconds>(std::clamp(time, RealSeconds(0), MAX_WAIT));
}

}  // namespace qv_sdk
