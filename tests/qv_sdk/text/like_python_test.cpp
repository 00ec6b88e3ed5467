// Feeds the same inputs to `qv_sdk/text` and to the interpreter that ships. The inputs are random, but the same in
// every run; each round of --gtest_repeat takes new ones.

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <bit>
#include <random>

#include "qv_sdk/python/convert.hpp"
#include "qv_sdk/text/glob.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/real.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"
#include "tests/build_paths.hpp"
#include "tests/qv_sdk/python/interpreter.hpp"

namespace {

namespace py = pybind11;
using namespace qv_sdk::text;
using namespace std::string_view_literals;
using qv_sdk::python::Text;

using Lines = std::vector<std::string>;

// Makes random inputs and asks the functions of `like_python.py` what they give for them. A test
// passes the same input to our function and to `ask`, then compares the two answers, mostly as
// lists of lines.
class LikePython : public testing::Test {
 protected:
  template <class... Arguments>
  py::object ask(const char* function, const Arguments&... arguments) {
    return names_[function](arguments...);
  }

  // The cast goes by way of `Text` because an answer may hold lone surrogates, which pybind11
  // doesn't cast straight to a std::string.
  static Lines lines(const py::object& answer) {
    const auto texts = answer.cast<std::vector<Text>>();
    return {texts.begin(), texts.end()};
  }

  // Returns 0 to limit - 1, so the limit mustn't be 0. Each call moves the generator on, so one
  // more call in a helper changes all later inputs of that test.
  std::size_t below(std::size_t limit) { return random_() % limit; }
  // The arguments are all made before one is picked, so those that call a generator themselves use
  // up random numbers even when they aren't chosen. The result is a copy, as the views may point
  // into temporary strings.
  std::string one_of(std::initializer_list<std::string_view> pieces) {
    return std::string(std::data(pieces)[below(pieces.size())]);
  }
  // Makes 0 to `most` pieces, both included, so an empty result is among the inputs.
  std::string several(std::size_t most, const std::function<std::string()>& make, std::string_view separator = "") {
    Lines pieces(below(most + 1));
    std::ranges::generate(pieces, make);
    return fmt::to_string(fmt::join(pieces, separator));
  }

  std::string number() {
    switch (below(4)) {
      case 0:
        // Any 64 bits make a double, so this covers the whole range of exponents. It may also
        // print "nan" or "inf", which JSON doesn't have.
        return fmt::format("{}", std::bit_cast<double>(random_()));
      case 1:
        // The cast comes before the subtraction, as `below` returns an unsigned number and 3 - 25
        // would wrap around. The exponents go from -25 to 24.
        return fmt::format("{}e{}", below(1000), static_cast<int>(below(50)) - 25);
      case 2:
        // The shift keeps the sign and gives numbers of every length: by 0 it leaves all 64 bits,
        // by 63 only 0 or -1.
        return std::to_string(static_cast<std::int64_t>(random_()) >> below(64));
      default:
        // These lie at limits: the largest int64 and the number after it, one below the smallest
        // int64, the smallest double above zero, exponents that overflow or underflow, and the
        // sizes at which Python's repr changes to an exponent, such as 1e16 and 0.00001.
        return one_of({"0", "-0", "-0.0", "1.0", "1E+16", "1e15", "0.0001", "0.00001", "1e400", "-1e-400", "5e-324",
                       "0e999999999999999999999", "9223372036854775807", "9223372036854775808", "-9223372036854775809",
                       "123456789012345678901234567890", "NaN", "Infinity", "-Infinity"});
    }
  }

  std::string json_text() {
    const auto piece = [this] {
      return one_of({"a",       "b",       "plain text", " ",       "'",
                     "é",       "\u2028",  "\U0001f600", "\x7f",    "\\\"",
                     "\\\\",    "\\/",     "\\b",        "\\n",     "\\u0000",
                     "\\u001F", "\\u0061", "\\ud83d",    "\\uDE00", "\\ud83d\\ude00"});
    };
    return '"' + several(4, piece) + '"';
  }

  std::string json(std::size_t depth) {
    const auto element = [&] { return json(depth - 1); };
    const auto member = [&] { return json_text() + one_of({":", " : "}) + json(depth - 1); };
    const std::string space = one_of({"", "", " ", "\r\n\t"});
    // At depth 0 only the first three cases can come up, which ends the recursion. Above that, 4
    // and 5 both go to the default, so objects are twice as frequent as arrays.
    switch (below(depth == 0 ? 3 : 6)) {
      case 0:
        return space + number();
      case 1:
        return json_text() + space;
      case 2:
        return one_of({"null", "true", "false"});
      case 3:
        return '[' + several(4, element, ",") + space + ']';
      default:
        // Large objects are made only at depth 1, where the members are scalars. With 50 members
        // on each of three levels, one text could have 125'000 values.
        return '{' + space + several(depth == 1 && below(8) == 0 ? 50 : 4, member, ", ") + '}';
    }
  }

  /// Replaces a few bytes, or all the rest, by something that may confuse a parser.
  std::string damaged(std::string text) {
    // The place may be the very end, so something can also be appended. A size that reaches past
    // the end is cut by `replace`, and a size of 0 makes it an insertion.
    const std::size_t place = below(text.size() + 1);
    const std::size_t size = below(8) == 0 ? text.size() : below(3);
    return text.replace(place, size,
                        one_of({"",
                                "\"",
                                "\\",
                                "\\u",
                                ",",
                                ":",
                                "[",
                                "]",
                                "{",
                                "}",
                                "-",
                                "+",
                                ".",
                                "e",
                                "0",
                                "\n",
                                "\f",
                                "\0"sv,
                                "\ufeff",
                                "\xff",
                                "\xc0\xaf",
                                "\xed\xa0\x80",
                                "\xf4\x90\x80\x80"}));
  }

 private:
  // The interpreter has to run before the first Python object is made, here the dict. The script
  // runs with that dict as its globals, so its functions can then be looked up there by name.
  static py::dict load_expected_results() {
    start_interpreter();
    py::dict names;
    py::eval_file(TESTS_DIR + std::string("/qv_sdk/text/like_python.py"), names);
    return names;
  }

  // GoogleTest makes a new fixture for each test and each repetition, so the seeds count up from
  // 1. They depend on how many tests of this fixture came before: a test that runs alone by a
  // filter gets seed 1, and so other inputs than in a full run.
  static inline std::uint64_t last_seed = 0;
  std::mt19937_64 random_{++last_seed};
  py::dict names_ = load_expected_results();
};

// Returns the error's message alone if the text is refused, so the messages have to equal Python's
// as well. The order of the lines must match that of the script's function with this name.
Lines about_json(std::string_view bytes, JsonRules rules) {
  Json value;
  try {
    value = read_json(bytes, rules);
  } catch (const JsonError& error) {
    return {error.what()};
  }
  Lines about = {repr(value), std::string(type_name(value)), repr(is_true(value))};
  for (const JsonFormat form : {COMPACT, SPACED, SPACED_ASCII, INDENTED, INDENTED_ASCII}) {
    try {
      // A value that was read may still be refused by the writer. Each form is tried by itself, so
      // one refusal doesn't hide the results of the others.
      about.push_back(write_json(value, form));
    } catch (const JsonError&) {
      about.emplace_back("not written");
    }
  }
  return about;
}

Lines about_text(std::string_view text) {
  return {quote(text),
          lower(text),
          upper(text),
          casefold(text),
          std::string(trim(text)),
          fmt::to_string(fmt::join(words(text), "|")),
          std::string(truncated(text, 3)),
          std::to_string(length(text))};
}

TEST_F(LikePython, JsonParsingAndWriting) {
  for (int round = 0; round < 10'000; ++round) {
    std::string text = json(below(4));
    // Damages the text 0 to 2 times, so about a third of the inputs stay as `json` made them.
    for (std::size_t count = below(3); count > 0; --count) {
      text = damaged(text);
    }
    const std::vector<char> bytes(text.begin(), text.end());  // without a NUL at the end, on which a parser could rely
    const bool strict = below(3) == 0;
    ASSERT_EQ(about_json({bytes.begin(), bytes.end()}, strict ? STRICT_JSON : JsonRules{}),
              lines(ask("about_json", py::bytes(text), strict)))
        << quote(text);
  }
}

TEST_F(LikePython, RealNumbers) {
  for (int round = 0; round < 20'000; ++round) {
    const std::string text = one_of({"", "", "+", "-", "\u2003", "0x", "."}) + number() +
                             one_of({"", "", "", " ", ".", "e", "e+3", ",5", "(1)"});
    const auto read = read_real(text);
    // ASSERT ends the test at the first difference, which is then the only one printed. Text that
    // isn't a number has to be refused by both sides.
    ASSERT_EQ(read ? write_real(*read) : "not read", ask("about_real", text).cast<std::string>()) << text;
  }
}

TEST_F(LikePython, EveryCharacter) {
  constexpr char32_t BLOCK = 0x1000;
  // Goes through all 0x110000 code points, surrogates included, in 272 blocks of 4096. One call to
  // Python for each character would be far slower.
  for (char32_t first = 0; first <= 0x10ffff; first += BLOCK) {
    std::string text;
    for (char32_t point = first; point < first + BLOCK; ++point) {
      append(text, point);
    }
    // Compares with ASSERT_TRUE because ASSERT_EQ would print lines of thousands of characters.
    // The message tells in which block to look.
    ASSERT_TRUE(about_text(text) == lines(ask("about_text", Text(text)))) << "from " << std::hex << unsigned{first};
  }
}

TEST_F(LikePython, CaseConversionInContext) {
  const auto piece = [this] {
    return one_of({"Σ", "a", "İ", "ß", "\u0301", "ʰ", ".", "'", "\"", "\\", " ", "\x1c", "\u0085", "\u200b", "\u3000",
                   "\U0001f600", "\xed\xa0\x80"});
  };
  for (int round = 0; round < 5000; ++round) {
    const std::string text = several(6, piece);
    ASSERT_EQ(about_text(text), lines(ask("about_text", Text(text)))) << quote(text);
  }
}

TEST_F(LikePython, UnicodeComposition) {
  const auto piece = [this] {
    return one_of({"a", "U", "ǖ", "ệ", "か", "각", "Å", "\u0308", "\u0304", "\u0323", "\u0302", "\u3099", "\u1100",
                   "\u1161", "\u11a8", "\u0958", "\u2126"});
  };
  for (int round = 0; round < 5000; ++round) {
    const std::string text = several(6, piece);
    ASSERT_EQ(composed(text), lines(ask("composed", Text(text))).at(0)) << quote(text);
  }
}

TEST_F(LikePython, GlobMatching) {
  const py::object matches = py::module_::import("fnmatch").attr("fnmatchcase");
  const auto character = [this] { return one_of({"a", "a", "b", "é", "/", "-", "]", "[", "\\", "\n", "^"}); };
  const auto piece = [&] {
    // The sets may come out empty, reversed like "[b-a]", or with "]" as their first character,
    // and `character` may also give a "[" that is never closed.
    return one_of({"*", "*", "?", character(), '[' + one_of({"", "!"}) + several(4, character) + ']'});
  };
  for (int round = 0; round < 4000; ++round) {
    const std::string mask = several(4, piece);
    for (int tries = 0; tries < 10; ++tries) {
      const std::string text = several(4, character);
      // `fnmatchcase` takes the text first and the mask second, the other way round than
      // `glob_matches`.
      ASSERT_EQ(glob_matches(mask, text), matches(text, mask).cast<bool>()) << quote(mask) << " over " << quote(text);
    }
  }
}

TEST_F(LikePython, ReplaceInvalidUtf8) {
  const auto piece = [this] {
    // What matters is how many replacement characters come out: "\xe2\x80" is the beginning of a
    // valid character and gives one, but "\x80" can't follow "\xe0", so these two give one each.
    return one_of(
        {"a", "\x80", "\x90", "\xa0", "\xbf", "\xc0", "\xc3", "\xe0", "\xe2", "\xed", "\xf0", "\xf4", "\xf8"});
  };
  for (int round = 0; round < 20'000; ++round) {
    const std::string bytes = several(6, piece);
    ASSERT_EQ(replace_invalid(bytes), py::bytes(bytes).attr("decode")("utf-8", "replace").cast<std::string>())
        << quote(bytes);
  }
}

TEST_F(LikePython, FileNamesWithInvalidUtf8) {
  const auto piece = [this] { return one_of({"a", " ", "é", "\xc2", "\x85", "\xe2\x80", "\xf0\x9f", "\xc0", "\xff"}); };
  for (int round = 0; round < 5000; ++round) {
    const std::string bytes = several(6, piece);
    const py::object name = py::bytes(bytes).attr("decode")("utf-8", "surrogateescape");
    Lines ours = about_text(bytes);
    // Takes our lines through Python and back, as the expected ones have been, so that bytes that
    // aren't UTF-8 have the same form on both sides.
    std::ranges::transform(ours, ours.begin(),
                           [](const std::string& line) { return py::cast(Text(line)).cast<Text>(); });
    ASSERT_EQ(ours, lines(ask("about_text", name))) << quote(bytes);
    // Python holds a byte such as "\xff" as the surrogate U+DCFF. The path must get the very byte
    // back, or it would name another file.
    ASSERT_EQ(to_path(name.cast<Text>()).string(), bytes);
  }
}

}  // namespace
