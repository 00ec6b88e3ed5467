/*
 * Checks the reading of requirement lines, their markers and wheel file names. A Requirement is
 * built from one line, which either throws or gives the name, extras, specifiers and normal text.
 * Its marker is then judged by `applies` for one extra and one environment. Most marker checks
 * pass the fixed ENVIRONMENT, so that their results don't depend on the machine that runs them.
 */
#include "qv_sdk/packaging/requirement.hpp"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include "qv_sdk/packaging/wheel_name.hpp"

namespace {

using namespace qv_sdk::packaging;

const Environment ENVIRONMENT = {
    {"implementation_name", "cpython"},
    {"implementation_version", "3.13.5"},
    {"os_name", "posix"},
    {"platform_machine", "x86_64"},
    {"platform_python_implementation", "CPython"},
    {"platform_release", "6.1.0-49-amd64"},
    {"platform_system", "Linux"},
    {"platform_version", "#1 SMP"},
    {"python_full_version", "3.13.5"},
    {"python_version", "3.13"},
    {"sys_platform", "linux"},
};

// `parts` joins name, extras and specifiers with single spaces, so a bare name ends in two spaces.
// Extras come out sorted and without duplicates: "socks , cli,cli" gives "cli,socks". A URL runs
// up to the next space, so ";b" belongs to it, and only the " ;" after it starts the marker.
TEST(Requirement, ParseAndWrite) {
  struct Case {
    const char* line;
    const char* parts;
    const char* text;
  };
  constexpr Case CASES[] = {
      {"Foo_Bar", "Foo_Bar  ", "Foo_Bar"},
      {" a [ socks , cli,cli ] >= 1.0 , < 2 ; extra == 'x' ", "a cli,socks >=1.0,<2",
       "a[cli,socks]>=1.0,<2; extra == 'x'"},
      {"a[](==1.0.*)", "a  ==1.0.*", "a==1.0.*"},
      {"a (>=1,)", "a  >=1", "a>=1"},
      {"a @ https://x.example/a;b ; os_name=='posix'", "a  ", "a @ https://x.example/a;b ; os_name=='posix'"},
  };
  for (const auto& [line, parts, text] : CASES) {
    const Requirement requirement(line);
    EXPECT_EQ(fmt::format("{} {} {}", requirement.name(), fmt::join(requirement.extras(), ","),
                          requirement.specifiers().text()),
              parts);
    EXPECT_EQ(requirement.text(), text);
    // The written text must read back to itself, or a requirement that is stored and read again
    // would drift.
    EXPECT_EQ(Requirement(text).text(), text);
  }
}

// A line is refused as a whole if anything is left over after a valid start, so comments, line
// continuations and options such as --hash have to be removed before the line gets here.
TEST(Requirement, InvalidLines) {
  constexpr std::string_view CASES[] = {
      "",
      "./vendor/foo",
      "\ufefffoo==1.0",
      "foo-",
      "foo bar",
      "foo==1.0#held",
      "foo==1.0 \\",
      "foo==1.0 --hash=sha256:00",
      "foo 1.0",
      "foo[a",
      "foo[a b]",
      "foo[a,]",
      "foo(>=1",
      "foo>=1)",
      "foo @",
      "foo @ x y",
      "foo;",
      "foo; os_name",
      "foo; os_name == posix",
      "foo; os_name == 'posix",
      "foo; os_name = 'posix'",
      "foo; os_name not 'posix'",
      "foo; nobody == 'x'",
      "foo; (os_name == 'x'",
      "foo; os_name == 'x')",
      "foo; ()",
      "foo; os_name == 'x' and",
      "foo; os_name == 'x' os_name == 'x'",
      "foo; os_name == 'x' andos_name == 'x'",
  };
  for (const std::string_view line : CASES) {
    EXPECT_THROW(Requirement{line}, InvalidRequirement) << line;
  }
}

// Values compare as versions where both sides allow it, and otherwise as text. `and` binds more
// tightly than `or`: "x and x or posix" holds through its last part alone, while parentheses can
// turn that round.
TEST(Requirement, Markers) {
  constexpr std::pair<std::string_view, bool> CASES[] = {
      {"python_version >= '3.9'", true},  // as text it would not be
      {"python_version == '3.*'", true},
      {"'3.9'<=python_version", true},
      {"python_version in '3.12 3.13'", true},
      {"python_version not  in '3.12 3.13'", false},
      {"platform_release >= '6'", true},  // not a version, and so a text
      {"platform_release ~= '6.1'", false},
      {"sys_platform == 'win32' or \"nix\" in os_name", false},
      {"sys.platform == 'linux'", true},
      {"os_name == 'x' and os_name == 'x' or os_name == 'posix'", true},
      {"os_name == 'posix' or os_name == 'x' and os_name == 'x'", true},
      {"(os_name=='posix'or os_name=='x')and(os_name=='x')", false},
      {"extra == 'so_cks'", true},
      {"extra == 'cli'", false},
  };
  for (const auto& [marker, holds] : CASES) {
    // The extra is asked for as "So.Cks" and still matches 'so_cks', because case and the kind of
    // separator don't count in names.
    EXPECT_EQ(Requirement("a;" + std::string(marker)).applies("So.Cks", ENVIRONMENT), holds) << marker;
  }
}

// Without arguments, `applies` takes no extra, so extra == '' holds and extra == 'x' doesn't. The
// last line also shows that machine and system are filled in, since one empty value would make it
// true.
TEST(Requirement, MarkersOfShippedInterpreter) {
  EXPECT_TRUE(Requirement("a; platform_python_implementation == 'CPython' and python_version >= '3.13'").applies());
  EXPECT_TRUE(Requirement("a; implementation_name == 'cpython' and extra == ''").applies());
  EXPECT_FALSE(Requirement("a; platform_machine == '' or platform_system == '' or extra == 'x'").applies());
}

// A parser that calls itself for each parenthesis would run out of stack at this depth. The
// unclosed line must end in the ordinary error too, not in a crash.
TEST(Requirement, DeeplyNestedMarker) {
  constexpr std::size_t DEPTH = 1'000'000;
  const std::string open(DEPTH, '(');
  EXPECT_TRUE(Requirement("a;" + open + "os_name == 'posix'" + std::string(DEPTH, ')')).applies("", ENVIRONMENT));
  EXPECT_THROW(Requirement("a;" + open), InvalidRequirement);
}

// An empty expectation means that the name is refused. A build tag has to start with a digit, so
// "2x" passes and "x" doesn't. Tags joined by dots stand for each combination:
// Py3-abi3.none-linux_x86_64.Any includes py3-none-any, which makes that wheel pure, while
// py38-none-any doesn't count as pure.
TEST(WheelName, ParseFileNames) {
  constexpr std::pair<std::string_view, std::string_view> CASES[] = {
      {"Some_Lib-1.0RC1-py2.py3-none-any.whl", "some-lib 1.0rc1 pure"},
      {"a.b-1-2x-Py3-abi3.none-linux_x86_64.Any.whl", "a-b 1 pure"},
      {"a-1-py3-none-linux_x86_64.whl", "a 1"},
      {"a-1-py38-none-any.whl", "a 1"},
      {"a-1-x-py3-none-any.whl", ""},
      {"a-1-py3-none.whl", ""},
      {"a-1-1-1-py3-none-any.whl", ""},
      {"a-x-py3-none-any.whl", ""},
      {"a__b-1-py3-none-any.whl", ""},
      {"-1-py3-none-any.whl", ""},
      {"a/b-1-py3-none-any.whl", ""},
      {"a-1-py3-none-any.zip", ""},
      {"a-1.tar.gz", ""},
  };
  for (const auto& [file_name, expected] : CASES) {
    const auto name = read_wheel_name(file_name);
    EXPECT_EQ(name ? name->distribution + " " + name->version.text() + (name->is_pure ? " pure" : "") : "", expected)
        << file_name;
  }
}

}  // namespace
