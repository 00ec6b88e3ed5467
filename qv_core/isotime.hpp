#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "qv_sdk/text/dates.hpp"
#include "qv_sdk/text/json.hpp"

namespace qv_core {

/// Parses a timestamp that somebody else wrote. Without an offset, it is taken to be in UTC. Returns `std::nullopt` if
/// it isn't ISO 8601 or isn't text at all: to the callers, an unreadable date is a missing one.
std::optional<qv_sdk::text::Instant> parse_iso(const qv_sdk::text::Json& value);

qv_sdk::text::Instant utc_now();

/// Returns the present time as the databases store it: to the second, or for some tables to the microsecond.
template <class Unit = std::chrono::seconds>
std::string iso_now() {
  return qv_sdk::text::write_iso_date(std::chrono::floor<Unit>(std::chrono::system_clock::now()));
}

/// Returns an instant as the state files of engines and of the catalogue contain it: "2026-03-05T07:08:09Z".
std::string utc_stamp(qv_sdk::text::Instant moment);

/// Returns a moment as a project's database stores it. It always has three digits of milliseconds, so that stamps sort
/// as texts, and two versions of a file from one second differ.
std::string iso_to_the_millisecond(std::chrono::sys_time<std::chrono::milliseconds> moment);
std::string iso_now_to_the_millisecond();

}  // namespace qv_core
