// Tests of what can't be compared with Python. `like_python_test.cpp` compares everything else.

#include "qv_sdk/text/json.hpp"

#include <gtest/gtest.h>

#include <chrono>

#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "tests/qv_sdk/text/print_json.hpp"

namespace {

using namespace qv_sdk::text;

TEST(Json, SetAndEraseMembers) {
  // "z" is given twice, and the later value wins but keeps the first one's place, so the text
  // below begins with "z" and UINT64_MAX. An empty optional becomes null.
  JsonObject object{{"z", 1}, {"gone", "soon"}, {"a", JsonArray{1.0, true, std::optional<int>()}}, {"z", UINT64_MAX}};
  object.erase("gone");
  object.set("new", JsonObject{});
  EXPECT_EQ(write_json(object, COMPACT), R"({"z":18446744073709551615,"a":[1.0,true,null],"new":{}})");

  const Json value = object;
  EXPECT_EQ(value["z"].number(), 18446744073709551615.0);
  // A missing member reads as null, and so does a member of null, so a chain of lookups needs no
  // check at each step.
  EXPECT_TRUE(value["missing"]["below"].is_null());
}

TEST(Json, Equality) {
  EXPECT_EQ(read_json(R"({"a": 1, "b": [2]})"), read_json(R"({"b": [2], "a": 1})"));
  EXPECT_NE(read_json(R"({"a": 1})"), read_json(R"({"b": 1})"));
  // Numbers are equal only if their types are too, unlike in Python, where 1 == 1.0 == True.
  EXPECT_NE(Json(1), Json(1.0));
  EXPECT_NE(Json(1), Json(true));
}

TEST(Json, MaxDepth) {
  const auto nested = [](std::size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
  EXPECT_EQ(write_json(read_json(nested(MAX_JSON_DEPTH)), COMPACT), nested(MAX_JSON_DEPTH));
  // One level too many must be refused, and so must a million, which could exhaust the stack if
  // the depth were checked only after the recursion.
  for (const std::size_t depth : {MAX_JSON_DEPTH + 1, 1'000'000UL}) {
    try {
      read_json(nested(depth));
      ADD_FAILURE() << depth;
    } catch (const JsonError& error) {
      EXPECT_EQ(error.fault(), JsonError::Fault::DEPTH);
    }
  }
}

TEST(Json, Utf16AndUtf32) {
  using namespace std::string_literals;
  // The suffix keeps bytes after a NUL. "\0" and "1" stand apart because "\01" would be a single
  // octal escape. The refused ones are half a surrogate pair, an odd number of bytes in UTF-16,
  // and a UTF-32 unit above 0x10ffff.
  const std::string cases[][2] = {
      {"\xef\xbb\xbf[1]", "[1]"},
      {"1", "1"},
      {"\0"
       "1"s,
       "1"},
      {"1\0"s, "1"},
      {"[\0]\0"s, "[]"},
      {"\0\0\0[\0\0\0]"s, "[]"},
      {"\xff\xfe\0\0[\0\0\0]\0\0\0"s, "[]"},
      {"\xfe\xff\0\"\xd8\x3d\xde\x00\0\""s, "\"\U0001f600\""},
      {"\0\"\xd8\x3d\0\""s, "(refused)"},
      {"\0[\0]\0"s, "(refused)"},
      {"\0\0\0[\x7f\0\0\0"s, "(refused)"},
  };
  for (const auto& [bytes, expected] : cases) {
    const auto read = [&]() -> std::string {
      try {
        return write_json(read_json(json_in_utf8(bytes)), COMPACT);
      } catch (const JsonError&) {
        return "(refused)";
      }
    };
    EXPECT_EQ(read(), expected) << testing::PrintToString(bytes);
  }
}

TEST(Json, HugeObjectParsesFast) {
  std::string text = "{";
  for (int i = 0; i < 300'000; ++i) {
    text += '"' + std::to_string(1'000'000 + i) + "\":0,";
  }
  // Repeats the first key, so the size stays 300'000 and the first member's value changes from 0
  // to 1.
  text += R"("1000000":1})";

  const auto start = std::chrono::steady_clock::now();
  const Json value = read_json(text);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));  // a quadratic search takes minutes
  EXPECT_EQ(value.as<JsonObject>().size(), 300'000);
  EXPECT_EQ(value.as<JsonObject>().begin()->value, Json(1));
}

}  // namespace
