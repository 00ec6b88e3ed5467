/*
 * Turns clock readings into waiting times for a daily rhythm.
 */
#include "qv_core/daily.hpp"

#include <algorithm>

namespace qv_core {

RealSeconds time_left_in_day(std::optional<qv_sdk::text::Instant> last, qv_sdk::text::Instant now) {
  // After 30 hours, the difference is negative, and max makes it zero.
  return last && *last <= now ? std::max<RealSeconds>(DAY - (now - *last), {}) : RealSeconds();
}

ClockSeconds time_until_clock_check(RealSeconds left) {
  constexpr RealSeconds MIN_NAP{60.0};
  constexpr RealSeconds MAX_NAP{3600.0};
  return ClockSeconds(std::clamp(left, MIN_NAP, MAX_NAP).count());
}

}  // namespace qv_core
