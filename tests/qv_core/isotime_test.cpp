/*
 * Checks which ISO 8601 texts parse_iso accepts, and that it returns nothing for the rest.
 */
#include "qv_core/isotime.hpp"

#include <gtest/gtest.h>

namespace {

using namespace std::chrono;
using qv_core::parse_iso;
using qv_sdk::text::Json;

TEST(IsoTime, ParseFormats) {
  constexpr sys_days DAY = 2026y / 3 / 1;
  constexpr std::pair<const char*, qv_sdk::text::Instant> CASES[] = {
      {"2026-03-01T10:00:00Z", DAY + 10h},
      {"2026-03-01T10", DAY + 10h},
      {"2026-03-01T12:30:00+02:30", DAY + 10h},
      {"20260228T2300-11", DAY + 10h},
      {"2026-W09-7é10:00", DAY + 10h},
      {"2026-03-01", DAY},
      {"2026-03-01 10:00:00.123+00:00", DAY + 10h + 123ms},
      {"2026-03-01T10:00:00,1234569", DAY + 10h + 123456us},
      {"0001-01-01T00:00:00Z", sys_days(1y / 1 / 1)},
  };
  // 23:00 at offset -11 is 10:00 UTC on the next day. Day 7 of week 9 is Sunday, 1 March. Any one
  // character may separate date and time, even one of two bytes. Digits beyond microseconds are
  // cut off, not rounded.
  for (const auto& [text, instant] : CASES) {
    EXPECT_EQ(parse_iso(text), instant) << text;
  }
}

TEST(IsoTime, ParseInvalidText) {
  const Json cases[] = {"",
                        "yesterday",
                        " 2026-03-01",
                        "2026-03-01T",
                        "2026-03-01T10:00:00z",
                        "2026-02-30T00:00:00Z",
                        "2026-03-01T24:00",
                        "2026-03-01T10:00:60",
                        "2026-03-01T10:00+24:00",
                        "2025-W53-1",
                        "0001-01-01T00:00+01:00",
                        "9999-12-31T23:00-01:00",
                        nullptr,
                        20260301};
  // 2025 has only 52 ISO weeks. The two texts at the ends of the calendar are valid locally, but
  // in UTC they fall before year 1 and after year 9999.
  for (const Json& value : cases) {
    EXPECT_FALSE(parse_iso(value)) << repr(value);
  }
}

}  // namespace
