/*
 * Checks which of two versions is newer, for loosely written text as well as strict versions.
 * Nothing is refused: text that can't be read as a number still gets a place in the order.
 */
#include "qv_sdk/semver.hpp"

#include <gtest/gtest.h>

namespace {

TEST(Semver, Order) {
  // Each version is newer than the one before it.
  constexpr std::string_view ASCENDING[] = {
      "",
      "0.9",
      "6.0.0-1",
      "6.0.0-.a",
      "6.0.0-beta",
      "6.0.0-beta.1",
      "6.0.0-beta.9",
      "6.0.0-beta.10",
      "6.0.0-beta.99999999999999999999999999999999",
      "6.0.0-beta.100000000000000000000000000000000",
      "6.0.0-beta.x",
      "6.0.0-rc.1",
      "6.0.0",
      "6.0.0.0",
      "6.0.1-alpha",
      "v6.2",
      "6.18446744073709551616.0",
      "7",
  };
  for (const std::string_view& candidate : ASCENDING) {
    for (const std::string_view& current : ASCENDING) {
      // The addresses give the places in the list, so the loops bind by reference. A version is
      // not newer than itself.
      EXPECT_EQ(qv_sdk::is_newer(candidate, current), &candidate > &current) << candidate << " and " << current;
    }
  }
}

// Equal means that neither is newer. Missing parts count as 0, so 6.1 equals 6.1.0, and so do
// parts that are no ASCII number: 6.x.0 equals 6.0.0.
TEST(Semver, EqualVersions) {
  constexpr std::string_view PAIRS[][2] = {
      {"6.1.0+b2", "6.1.0+b1"}, {"6.1.0", "\u00a0 V6.1.0\n"}, {"6.1.0", "vv6.1.0"},
      {"6.1.0", "6.1"},         {"6.1.0", "6.1.0-"},          {"6.1.0", "06. 1 .000"},
      {"6.0.0", "6.x.0"},       {"6.0.0", "6.\u0661.0"},      {"6.1.0-rc.01", "6.1.0-rc.1"},
      {"0.0.0", "v"},
  };
  for (const auto& [one, other] : PAIRS) {
    EXPECT_FALSE(qv_sdk::is_newer(one, other)) << one << " and " << other;
    EXPECT_FALSE(qv_sdk::is_newer(other, one)) << one << " and " << other;
  }
}

}  // namespace
