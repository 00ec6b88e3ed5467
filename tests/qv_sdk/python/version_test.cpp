/*
 * Checks that the C++ matcher and the Python pattern for semantic versions agree. Each text goes
 * through both, which must accept or refuse it alike and split it into the same five parts. A
 * change to one side without the other fails here.
 */
#include "qv_sdk/version.hpp"

#include <gtest/gtest.h>

#include "tests/qv_sdk/python/interpreter.hpp"

namespace {

namespace py = pybind11;

TEST(Semver, PatternInPythonAndCpp) {
  struct Case {
    const char* text;
    bool matches;
  };
  // The first hyphen after the numbers starts the pre-release, so "1.2.3--" has the pre-release
  // "-". After a plus, a hyphen belongs to the build.
  constexpr Case CASES[] = {
      {"6.1.0", true},
      {"0.0.0", true},
      {"1.2.3-rc.1+b-7.01", true},
      {"1.2.3+b-1", true},
      {"1.2.3--", true},
      {"1.2.3-0a.0", true},
      {"99999999999999999999.0.0", true},
      {"", false},
      {"1.2", false},
      {"1.2.3.4", false},
      {"01.2.3", false},
      {"1.2.3-01", false},
      {"1.2.3-", false},
      {"1.2.3-a..b", false},
      {"1.2.3+", false},
      {"1.2.3+a+b", false},
      {"v1.2.3", false},
      {"1.2.3\n", false},
      {"1.2.\u0663", false},
      {"1.2.3-\u0663", false},
  };
  start_interpreter();
  const py::object pattern = py::module_::import("qv_sdk.version").attr("SEMVER");

  for (const auto& [text, matches] : CASES) {
    const auto version = qv_sdk::match_semver(text);
    // `fullmatch` leaves no room for the newline in "1.2.3\n", which a pattern ending in $ would
    // let pass with `match`.
    const py::object match = pattern.attr("fullmatch")(text);
    // These two must stop the test, since the lines below use both matches.
    ASSERT_EQ(version.has_value(), matches) << text;
    ASSERT_EQ(!match.is_none(), matches) << text;
    if (matches) {
      const auto group = [&](const char* name) {
        const py::object value = match.attr("group")(name);
        // Python gives None for a part that is absent, where C++ has an empty string.
        return value.is_none() ? "" : value.cast<std::string>();
      };
      EXPECT_EQ(version->major, group("major"));
      EXPECT_EQ(version->minor, group("minor"));
      EXPECT_EQ(version->patch, group("patch"));
      EXPECT_EQ(version->prerelease, group("prerelease"));
      EXPECT_EQ(version->build, group("build"));
    }
  }
}

}  // namespace
