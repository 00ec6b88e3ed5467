#pragma once

#include <optional>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/text/dates.hpp"

/// What the core does once a day goes by the wall clock. That goes on while the core isn't running, and while the
/// machine sleeps, when the loop's clock stands still.
namespace qv_core {

inline constexpr RealSeconds DAY{86400.0};

/// Returns how much is left of the day that began at `last`. Returns zero if `last` is missing or in the future: then
/// the machine's clock was wrong, or is now.
RealSeconds time_left_in_day(std::optional<qv_sdk::text::Instant> last, qv_sdk::text::Instant now);

/// Returns how long a daily rhythm may wait before it looks at the wall clock again, if so much is `left` of its day:
/// between a minute and an hour. A single wait for the whole day would take several days on a machine that sleeps at
/// night.
ClockSeconds time_until_clock_check(RealSeconds left);

}  // namespace qv_core
