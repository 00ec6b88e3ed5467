#include "qv_sdk/paths.hpp"

#include <gtest/gtest.h>

namespace {

TEST(Paths, LettersOfAnotherCaseAreAnotherPathUnlessTheSystemIgnoresCase) {
  EXPECT_FALSE(qv_sdk::is_within("/data/Été", "/DATA/éTÉ/a", false));
  EXPECT_TRUE(qv_sdk::is_within("/data/Été", "/DATA/éTÉ/a", true));
  EXPECT_FALSE(qv_sdk::is_within("/data/Été", "/DATA/éTÉ2/a", true));
}

}  // namespace
