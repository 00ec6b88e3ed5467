#include "qv_sdk/text/dates.hpp"

#include <gtest/gtest.h>

namespace {

using namespace std::chrono;
using qv_sdk::text::read_http_date;

TEST(HttpDate, EveryFormNamesTheSameInstant) {
  for (const char* text :
       {"Sun, 06 Nov 1994 08:49:00 GMT", "Sunday, 06-Nov-94 08:49:00 GMT", "Sun Nov  6 08:49:00 1994",
        " 6 nov 1994 08:49 ", "06 Nov 1994 08:49:00 -0000", "06 Nov 1994 10:19:00 +0130 (no (such) place)",
        "Sat, 05 Nov 1994 23:49:00 -0900", "06 Nov 1994 03:49:00 EST"}) {
    const auto date = read_http_date(text);
    ASSERT_TRUE(date) << text;
    EXPECT_EQ(date->in_utc(), sys_days(1994y / 11 / 6) + 8h + 49min) << text;
  }
}

TEST(HttpDate, WhatIsNoDateGivesNothing) {
  for (const char* text :
       {"", "Sun,", "06 Nov 1994", "31 Nov 1994 08:49:37 GMT", "06 Nov 1994 24:00:00 GMT", "06 Nov 1994 08:49:37 +9900",
        "06 Nov 99999999999 08:49:37", "262 Nov 1994 08:49:37", "1994-11-06T08:49:37Z"}) {
    EXPECT_FALSE(read_http_date(text)) << text;
  }
}

}  // namespace
