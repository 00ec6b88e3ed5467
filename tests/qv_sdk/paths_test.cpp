/*
 * Checks path comparison and the rules by which a disk changes names. Case folding has to cover
 * letters beyond ASCII, such as É.
 */
#include "qv_sdk/paths.hpp"

#include <gtest/gtest.h>

namespace {

TEST(Paths, IsWithinIgnoringCase) {
  EXPECT_FALSE(qv_sdk::is_within("/data/Été", "/DATA/éTÉ/a", false));
  EXPECT_TRUE(qv_sdk::is_within("/data/Été", "/DATA/éTÉ/a", true));
  // "éTÉ2" begins with the folder's name but is another name, so comparing plain prefixes would be
  // wrong.
  EXPECT_FALSE(qv_sdk::is_within("/data/Été", "/DATA/éTÉ2/a", true));
}

// Endings are dropped from each name in the path, not just the last: with ". ", "Été./A b. ."
// becomes "Été/A b". A name made up entirely of such characters stays whole, as does a dot at the
// start.
TEST(Paths, NameRulesOfDisks) {
  using qv_sdk::NameRules;
  struct Case {
    NameRules rules;
    std::string path;
    std::string kept;
    std::string folded;
  };
  const Case cases[] = {
      {{}, "/Été./A b. .", "/Été./A b. .", "/Été./A b. ."},
      {{.ignore_case = true}, "/Été./A b. .", "/Été./A b. .", "/été./a b. ."},
      {{.dropped_endings = "."}, "Été./A b. .", "Été/A b. ", "Été/A b. "},
      {{.ignore_case = true, .dropped_endings = ". "}, "Été./A b. .", "Été/A b", "été/a b"},
      {{.dropped_endings = ". "}, "./ /..a", "./ /..a", "./ /..a"},
  };
  for (const auto& [rules, path, kept, folded] : cases) {
    EXPECT_EQ(rules.stored_path(path), kept);
    EXPECT_EQ(rules.fold(path), folded);
  }
}

}  // namespace
