#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

/// Dates as others write them, and as we do. No reader fails: what is no date that exists gives nothing.
namespace qv_sdk::text {

using Instant = std::chrono::sys_time<std::chrono::microseconds>;

/// A date and a time of day in the years 1 to 9999, as they were written.
struct DateTime {
  std::chrono::local_time<std::chrono::microseconds> reading;
  std::optional<std::chrono::microseconds> offset;  ///< east of UTC; nothing when no zone was named

  /// The same moment in UTC, which a reading without a zone is taken to be. Nothing when it leaves those years.
  std::optional<Instant> in_utc() const;
};

/// ISO 8601: a calendar or week date, with hyphens or without; then, optionally, any one character and a time; then,
/// optionally, "Z" or an offset. Nothing else may stand in the text, not even white space.
std::optional<DateTime> read_iso_date(std::string_view text);

/// The date of mail and HTTP (RFC 5322), "Sun, 06 Nov 1994 08:49:37 GMT", and the two older forms that a reader of
/// HTTP must know: "Sunday, 06-Nov-94 08:49:37 GMT" and "Sun Nov  6 08:49:37 1994".
std::optional<DateTime> read_http_date(std::string_view text);

/// "2026-03-01T10:00:00+00:00", with six more digits after a point unless the instant is a whole second.
std::string write_iso_date(Instant instant);

/// "Sun, 06 Nov 1994 08:49:37 GMT".
std::string write_http_date(std::chrono::sys_seconds instant);

}  // namespace qv_sdk::text
