#include "qv_core/daily.hpp"

#include <algorithm>

namespace qv_core {

RealSeconds left_of_day(std::optional<qv_sdk::text::Instant> last, qv_sdk::text::Instant now) {
  return last && *last <= now ? std::max<RealSeconds>(DAY - (now - *last), {}) : RealSeconds();
}

ClockSeconds nap_within_day(RealSeconds left) {
  constexpr RealSeconds SHORTEST{60.0};
  constexpr RealSeconds LONGEST{3600.0};
  return ClockSeconds(std::clamp(left, SHORTEST, LONGEST).count());
}

}  // namespace qv_core
