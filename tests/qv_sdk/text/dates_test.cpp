/*
 * Checks the reading of HTTP dates in their several forms and the writing of ISO dates in UTC.
 */
#include "qv_sdk/text/dates.hpp"

#include <gtest/gtest.h>

namespace {

using namespace std::chrono;
using qv_sdk::text::read_http_date;
using qv_sdk::text::write_iso_date;

TEST(HttpDate, ParseAllFormats) {
  // All of these name one moment. 10:19 at +0130 is 08:49 in UTC, and 23:49 at -0900 is 08:49 on
  // the next day. Missing seconds count as 0.
  for (const char* text :
       {"Sun, 06 Nov 1994 08:49:00 GMT", "Sunday, 06-Nov-94 08:49:00 GMT", "Sun Nov  6 08:49:00 1994",
        " 6 nov 1994 08:49 ", "06 Nov 1994 08:49:00 -0000", "06 Nov 1994 10:19:00 +0130 (no (such) place)",
        "Sat, 05 Nov 1994 23:49:00 -0900", "06 Nov 1994 03:49:00 EST"}) {
    const auto date = read_http_date(text);
    ASSERT_TRUE(date) << text;
    EXPECT_EQ(date->in_utc(), sys_days(1994y / 11 / 6) + 8h + 49min) << text;
  }
}

TEST(HttpDate, InvalidDates) {
  for (const char* text :
       {"", "Sun,", "06 Nov 1994", "31 Nov 1994 08:49:37 GMT", "06 Nov 1994 24:00:00 GMT", "06 Nov 1994 08:49:37 +9900",
        "06 Nov 99999999999 08:49:37", "262 Nov 1994 08:49:37", "1994-11-06T08:49:37Z"}) {
    EXPECT_FALSE(read_http_date(text)) << text;
  }
}

TEST(IsoDate, WriteFraction) {
  EXPECT_EQ(write_iso_date(sys_days(987y / 3 / 1) + 4h + 5min + 6s), "0987-03-01T04:05:06+00:00");
  // Before 1970 the fraction still counts forward from the whole second: 999 ms before midnight is
  // 23:59:59 and 1 ms, written with six digits.
  EXPECT_EQ(write_iso_date(sys_days(1970y / 1 / 1) - 999ms), "1969-12-31T23:59:59.001000+00:00");
}

}  // namespace
