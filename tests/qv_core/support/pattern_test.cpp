/*
 * Compares matches_whole with Python's re.fullmatch over a grid of patterns and values, then
 * checks how bad patterns and endless searches are refused. The expected answers come from a
 * Python process at run time, so a new pattern or value needs no hand-written result.
 */
#include "qv_core/support/pattern.hpp"

#include <gtest/gtest.h>

#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "tests/end_to_end/program.hpp"
#include "tests/refusal.hpp"

namespace qv_core {
namespace {

using namespace qv_sdk::text;

TEST(Pattern, SameMatchesAsPython) {
  const JsonArray patterns = {"",
                              "a|ab",
                              "a$",
                              R"(a\Z\n?)",
                              R"(\w+)",
                              R"((?a)\w+)",
                              "(?iu)é.",
                              R"(\d{,2})",
                              "a{,",
                              R"(\v)",
                              "[[:alpha:]]",
                              "[:a:]",
                              "[^]a]",
                              R"([\u00e0-\U000000ff\]]+)",
                              R"(\\Z)",
                              R"((?P<x>.)(?P=x))",
                              "(?x) a b ",
                              "a.",
                              "a{,b}"};
  const JsonArray values = {"",    "a",   "ab", "a\n", "a\r", "é", "Éa",  "٣٣",
                            "123", "a{,", "\v", "\n",  "a]",  "]", "\\Z", "a{,b}"};
  // Both lists travel as one JSON argument, and the answer is an object keyed by pattern. The
  // option -I keeps PYTHON* variables and the user's own packages from affecting the result.
  const ProcessResult python = run_program({PLAIN_PYTHON, "-I", "-c", R"(
import json, re, sys
patterns, values = json.loads(sys.argv[1])
print(json.dumps({pattern: [value for value in values if re.fullmatch(pattern, value)] for pattern in patterns}))
)",
                                            write_json(JsonArray{patterns, values}, SPACED_ASCII)});
  ASSERT_EQ(python.code, 0) << python.err;
  const Json expected = read_json(python.out);
  for (const Json& pattern : patterns) {
    JsonArray matching = values;
    // Erasing keeps the remaining values in their order, which is also the order of Python's list,
    // so both can be compared as text.
    std::erase_if(matching, [&](const Json& value) { return !matches_whole(to_text(pattern), to_text(value)); });
    EXPECT_EQ(repr(matching), repr(expected[to_text(pattern)])) << repr(pattern);
  }
}

TEST(Pattern, InvalidOrTooSlow) {
  EXPECT_EQ(refusal<PatternError>([] { matches_whole("(", ""); }), "missing closing parenthesis");
  EXPECT_THROW(matches_whole("[a\\", ""), PatternError);
  // Nested repeats can split a hundred letters in exponentially many ways, and the final "!" makes
  // each split fail.
  EXPECT_EQ(refusal<PatternError>([] { matches_whole("(a+)+", std::string(100, 'a') + '!'); }), "match limit exceeded");
  // These bytes would encode a surrogate, which UTF-8 forbids; the answer is false, without an
  // exception.
  EXPECT_FALSE(matches_whole(".*", "\xed\xa0\x80"));
}

}  // namespace
}  // namespace qv_core
