/*
 * Checks package versions and the specifiers that select them. Version turns text into a normal
 * form and gives versions an order. Specifiers reads a list of clauses, and `contain` tells
 * whether a version meets all of them. Both throw their own error on text they can't read, so the
 * tests pair tables of valid text with tables of refused text.
 */
#include <gtest/gtest.h>

#include "qv_sdk/packaging/specifiers.hpp"
#include "qv_sdk/text/trim.hpp"

namespace {

using qv_sdk::packaging::InvalidSpecifier;
using qv_sdk::packaging::InvalidVersion;
using qv_sdk::packaging::Specifiers;
using qv_sdk::packaging::Version;

// Missing numbers become 0, and a bare "-1" means a post-release: "1a--1" is read as a, without a
// number, and then -1, which gives 1a0.post1. Numbers lose leading zeros but may be longer than
// any machine integer, so they can't be stored as one.
TEST(PackageVersion, NormalForm) {
  constexpr std::string_view CASES[][2] = {
      {"1.0.0", "1.0.0"},
      {"\u00a0 v1.0-RC.1\n", "1.0rc1"},
      {"2024.01.05", "2024.1.5"},
      {"00!1", "1"},
      {"1!2.0", "1!2.0"},
      {"1alpha", "1a0"},
      {"1.preview-2", "1rc2"},
      {"1-2", "1.post2"},
      {"1rev", "1.post0"},
      {"1a--1", "1a0.post1"},
      {"1_post_3_dev", "1.post3.dev0"},
      {"1+Ubuntu-01_x", "1+ubuntu.1.x"},
      {"1.99999999999999999999999", "1.99999999999999999999999"},
  };
  for (const auto& [text, normal] : CASES) {
    EXPECT_EQ(Version(text).text(), normal) << text;
    EXPECT_EQ(Version(normal), Version(text)) << text;
  }
}

// The last three hold an Arabic digit, the Kelvin sign, whose lower case is a plain k, and a byte
// that is not UTF-8. Digit or case rules that know Unicode would let the first two in.
TEST(PackageVersion, InvalidVersions) {
  constexpr std::string_view CASES[] = {
      "",         "v",        "x",     "1.",       ".1",        "1..0",           "1.*", "!1",     "1!",
      "1 .0",     "1.0-x1",   "1a1b1", "1.dev1a1", "1.post1-1", "1.0.dev1.post1", "1+",  "1+a..b", "1+a+b",
      "1.\u0663", "1+\u212a", "1\xff",
  };
  for (const std::string_view text : CASES) {
    EXPECT_THROW(Version{text}, InvalidVersion) << text;
  }
}

TEST(PackageVersion, Order) {
  // Each version is newer than the one before it.
  constexpr std::string_view ASCENDING[] = {
      "0.9",
      "1.dev2",
      "1a1.dev1",
      "1a1",
      "1a1.post1.dev1",
      "1a1.post1",
      "1a2",
      "1a10",
      "1b1",
      "1rc1",
      "1",
      "1+abc",
      "1+abc.1",
      "1+2",
      "1+10",
      "1.post1.dev1",
      "1.post1",
      "1.0.1",
      "1.1",
      "1.10",
      "18446744073709551616",
      "1!0.1",
  };
  // Both loops must bind by reference. The expected order is that of the addresses within the
  // array, and copies would have addresses that say nothing about the place in the list.
  for (const std::string_view& one : ASCENDING) {
    for (const std::string_view& other : ASCENDING) {
      EXPECT_EQ(Version(one) <=> Version(other), &one <=> &other) << one << " and " << other;
    }
  }
  // Zeros at the end of the release don't count in comparisons, although `text` keeps them.
  EXPECT_EQ(Version("1"), Version("1.0.0"));
}

TEST(PackageVersion, IsPrerelease) {
  for (const std::string_view text : {"1a1", "1rc0", "1.dev0", "1.post1.dev1"}) {
    EXPECT_TRUE(Version(text).is_prerelease()) << text;
  }
  for (const std::string_view text : {"1", "1.post1", "1+dev1"}) {
    EXPECT_FALSE(Version(text).is_prerelease()) << text;
  }
}

TEST(PackageSpecifiers, ContainVersion) {
  struct Case {
    const char* specifiers;
    const char* inside;
    const char* outside;
  };
  constexpr Case CASES[] = {
      {"", "0 1a1 1!1+x", ""},
      {" >= 1.2 ,, != 1.5.*", "1.2 1.2+x 1.6a1 1!1", "1.2rc1 1.5 1.5a1 1.5.9.post1"},
      {"==1.2", "1.2.0 1.2+x", "1.2.1 1.2.post1 1.2rc1"},
      {"==1.2+x.1", "1.2+X-1", "1.2 1.2+x"},
      {"==1.0.*", "1 1.0rc1 1.0.5.post2 1.0+x", "1.1 1!1.0"},
      {"<=1.2", "1.2+x 1.2rc1 1", "1.2.post1"},
      {"<1.2", "1.1.post1", "1.2 1.2rc1 1.2.dev1"},
      {"<1.2rc2", "1.2rc1 1.2.dev1", "1.2rc2"},
      {">1.2", "1.2.1.dev1 1.3", "1.2 1.2+x 1.2.post1"},
      {">1.2.post1", "1.2.post2 1.2.post2+x", "1.2.post1+x 1.2"},
      {"~=1.4.5rc1", "1.4.5rc1 1.4.9", "1.4.5b1 1.5 1!1.4.6"},
      {"~=1!2.0", "1!2.1", "2.1 1!3"},
      {"===1.0RC1", "1.0rc1 1.0.c1", "1rc1"},
      {"===1.0.x", "", "1.0"},
  };
  for (const auto& [text, inside, outside] : CASES) {
    const Specifiers specifiers(text);
    for (const auto& [versions, expected] : {std::pair(inside, true), std::pair(outside, false)}) {
      for (const std::string_view version : qv_sdk::text::words(versions)) {
        EXPECT_EQ(specifiers.contain(Version(version)), expected) << text << " and " << version;
      }
    }
  }
}

// Only spaces are dropped. The clause keeps 2024.01, which Version would write as 2024.1.
TEST(PackageSpecifiers, ClausesAsWritten) {
  const Specifiers specifiers(" == 2024.01 ,<3");
  EXPECT_EQ(specifiers.text(), "==2024.01,<3");
  ASSERT_EQ(specifiers.clauses().size(), 2);
  EXPECT_EQ(specifiers.clauses()[0].operation, "==");
  EXPECT_EQ(specifiers.clauses()[0].version, "2024.01");
}

// A wildcard goes only with == and !=, and not after a pre-release. "~=1" is refused because it
// has no second release number to vary, and the epoch in "~=1!1" doesn't count as one.
TEST(PackageSpecifiers, InvalidSpecifiers) {
  for (const std::string_view text : {"1.0", "=1.0", "=<1", "==", "==x", "==1 2", ">=1 <2", "==1 .*", "==1.0a1.*",
                                      ">=1.*", "<1+x", "~=1", "~=1!1", "===", "===a b", "===\u00e9"}) {
    EXPECT_THROW(Specifiers{text}, InvalidSpecifier) << text;
  }
}

}  // namespace
