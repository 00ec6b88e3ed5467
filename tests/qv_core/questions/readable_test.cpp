#include "qv_core/questions/readable.hpp"

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "qv_sdk/text/json_reader.hpp"
#include "tests/qv_sdk/logged.hpp"

namespace qv_core::questions {
namespace {

using qv_sdk::text::read_json;

std::string field(const std::string& id, const std::string& more = "") {
  return fmt::format(R"({{"id": "{}", "type": "string", "label": "l"{}}})", id, more);
}
std::string visible_when(const std::string& named) {
  return fmt::format(R"(, "visible_when": {{"field": "{}", "equals": 1}})", named);
}
std::string section(const std::string& id, const std::string& fields, const std::string& more = R"(, "label": "l")") {
  return fmt::format(R"({{"id": "{}", "fields": {}{}}})", id, fields, more);
}

TEST(PluginAnswerForm, UnreadableFieldsDropped) {
  const std::string newer = R"({"id": "new", "type": "hologram", "label": "l"})";
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"null", "", ""},
      {"{}", "", ""},
      {"[]", "", ""},
      {"[" + section("s", "[" + field("a") + "]") + "]", "s: a; ", ""},
      {"[" + section("s", "[" + field("a") + "," + newer + "," + field("b") + "]") + "," +
           section("t", "[" + field("c") + "]") + "]",
       "s: a b; t: c; ", "kept 2 of 2"},
      {"[5, " + section("s", "[" + field("a") + "]", "") + "," + section("t", "[" + field("b") + "]") + "]", "t: b; ",
       "kept 1 of 3"},
      {"[" + section("s", "[" + field("a") + "]") + "," + section("t", "[" + field("a") + "]") + "]", "",
       "kept 0 of 2"},
      {"[" + section("s", "7") + "," + section("t", "[" + field("b") + "]") + "]", "t: b; ", "kept 1 of 2"},
      // A field stays if the one that its condition names does, in whichever section that is. Otherwise it goes too.
      {"[" + section("s", "[" + field("a", visible_when("b")) + "," + newer + "]") + "," +
           section("t", "[" + field("b", visible_when("a")) + "]") + "]",
       "s: a; t: b; ", "kept 2 of 2"},
      {"[" +
           section("s", "[" + field("a", visible_when("b")) + "," + field("b", visible_when("new")) + "," + newer +
                            "," + field("c") + "," + field("d", visible_when("d")) + "," +
                            field("e", R"(, "visible_when": 5)") + "]") +
           "]",
       "s: c; ", "kept 1 of 1"},
  };
  for (const auto& [schema, expected, warning] : cases) {
    LogCapture logged;
    std::string kept;
    for (const qv_sdk::SettingSection& read : readable_sections(read_json(schema), "p")) {
      kept += read.id + ":";
      for (const qv_sdk::SettingField& each : read.fields) {
        kept += " " + each.id;
      }
      kept += "; ";
    }
    EXPECT_EQ(kept, expected) << schema;
    const std::string line = "plugin p answered ask_about with a schema this core could not read whole: " + warning;
    EXPECT_EQ(logged.take(), warning.empty() ? "" : line + " sections\n");
  }
}

TEST(PluginAnswerForm, InvalidDictionary) {
  EXPECT_EQ(readable_words(read_json(R"({"en": {"k": "Word"}})"), "p").find("en", "k"), "Word");
  for (const char* dictionary : {"null", R"({"en": {"k": "Word"}, "de": []})"}) {
    LogCapture logged;
    EXPECT_EQ(readable_words(read_json(dictionary), "p"), qv_sdk::i18n::Tables());
    EXPECT_THAT(logged.take(), testing::StartsWith("plugin p answered ask_about with an unreadable dictionary\n"));
  }
}

}  // namespace
}  // namespace qv_core::questions
