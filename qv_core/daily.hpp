#pragma once

#include <optional>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/text/dates.hpp"

/// What the core does once a day goes by the wall clock. That outlasts the core, and goes on while the machine sleeps,
/// when the clock that a loop waits by stands still.
namespace qv_core {

inline constexpr RealSeconds DAY{86400.0};

/// How much is left of the day that began at `last`. Zero when there was no such moment, or when it is still to come:
/// then the machine's clock was wrong, or is now.
RealSeconds left_of_day(std::optional<qv_sdk::text::Instant> last, qv_sdk::text::Instant now);

/// How long a daily rhythm may wait before it looks at the wall clock again, when so much is left of its day: between a
/// minute and an hour. A single wait for the whole day would take several on a machine that sleeps at night.
ClockSeconds nap_within_day(RealSeconds left);

}  // namespace qv_core
