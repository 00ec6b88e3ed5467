#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

/// Parses and writes dates. The parsers don't throw: they return `std::nullopt` for a text that is no date, or none
/// that exists.
namespace qv_sdk::text {

using Instant = std::chrono::sys_time<std::chrono::microseconds>;

/// A date and a time of day in the years 1 to 9999, as written.
struct DateTime {
  std::chrono::local_time<std::chrono::microseconds> reading;
  std::optional<std::chrono::microseconds> offset;  ///< east of UTC; empty if no zone was named

  /// Returns the same moment in UTC. A time without a zone counts as UTC. Returns `std::nullopt` if the result is
  /// outside of the years 1 to 9999.
  std::optional<Instant> in_utc() const;
};

/// Parses ISO 8601: a calendar or week date, with hyphens or without; then, optionally, any one character and a time;
/// then, optionally, "Z" or an offset. Nothing else may be in the text, not even white space.
std::optional<DateTime> read_iso_date(std::string_view text);

/// Parses the date of mail and HTTP (RFC 5322), "Sun, 06 Nov 1994 08:49:37 GMT", and the two older forms that HTTP
/// allows: "Sunday, 06-Nov-94 08:49:37 GMT" and "Sun Nov  6 08:49:37 1994".
std::optional<DateTime> read_http_date(std::string_view text);

/// Returns "2026-03-01T10:00:00+00:00", with six more digits after a point unless the instant is a whole second.
std::string write_iso_date(Instant instant);

/// Returns "Sun, 06 Nov 1994 08:49:37 GMT".
std::string write_http_date(std::chrono::sys_seconds instant);

}  // namespace qv_sdk::text
