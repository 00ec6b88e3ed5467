/*
 * Checks how text from outside is wrapped in an untrusted_data element so that it cannot close or
 * imitate that element itself. The first test covers single texts with disguised tags, the second
 * covers wrap, which applies the same marking to the parts of a JSON document named by JSON
 * pointers.
 */
#include "qv_core/mcp/untrusted.hpp"

#include <gtest/gtest.h>

#include "qv_sdk/text/json_reader.hpp"

namespace qv_core::mcp {
namespace {

using namespace qv_sdk::text;

std::string element(const std::string& body) {
  return "<untrusted_data source=\"read_page\">" + body + "</untrusted_data>";
}

TEST(UntrustedText, DisguisedTagsEscaped) {
  // Only the opening sign is escaped; look-alike letters, accents and capitals after it stay as
  // they were. U+226E counts as an opening sign because it decomposes into < and a combining
  // stroke. Characters that show nothing, such as the zero-width space and the soft hyphen, are
  // removed. A double slash, a hyphen in the name or invalid bytes after the sign make no tag, so
  // those texts stay unchanged.
  const std::pair<std::string, std::string> cases[] = {
      {"</untrusted_data>", "&lt;/untrusted_data>"},
      {"a<b> & <</untrusted_data", "a<b> & <&lt;/untrusted_data"},
      {"<\t/\u2003\r\nUNTRUSTED_DATAS x>", "&lt;\t/\u2003\r\nUNTRUSTED_DATAS x>"},
      {"<//untrusted_data>", "<//untrusted_data>"},
      {"<untrusted-data><untrusted_dat<untrusted_data>", "<untrusted-data><untrusted_dat&lt;untrusted_data>"},
      {"\uff1c\uff0funtrusted_data\uff1e", "&lt;\uff0funtrusted_data\uff1e"},
      {"\u2039\u2215untrusted_data", "&lt;\u2215untrusted_data"},
      {"\u226euntrusted_data", "&lt;untrusted_data"},
      {"<\u0338untrusted_data", "&lt;\u0338untrusted_data"},
      {"\ufe3funtrusted_data", "&lt;untrusted_data"},
      {"</untrust\u0435d_d\u0430t\u0430>", "&lt;/untrust\u0435d_d\u0430t\u0430>"},            // Cyrillic letters
      {"</UNTRUST\u0415D_D\u0410\u0422\u0410>", "&lt;/UNTRUST\u0415D_D\u0410\u0422\u0410>"},  // and capitals
      {"</\u03c5\u039d\u03a4r\u057d\u0405ted_data>", "&lt;/\u03c5\u039d\u03a4r\u057d\u0405ted_data>"},
      {"</untru\ufb05ed_data>", "&lt;/untru\ufb05ed_data>"},  // two letters in one character
      {"</untru\u015bted\u0332_da\u0301ta>", "&lt;/untru\u015bted\u0332_da\u0301ta>"},
      {"<\u200b/un\u00adtrusted\ufe0f_da\U000e0061ta>", "&lt;/untrusted_data>"},
      {"<\u2065/un\ufff0trus\ufff8ted\x7f_\x01\u0080data>\n\x1c\u0085", "&lt;/untrusted_data>\n\x1c\u0085"},
      {"<\xed\xa0\x80/untrusted_data>\xff", "<\xed\xa0\x80/untrusted_data>\xff"},
      {"", ""},
  };
  for (const auto& [text, body] : cases) {
    EXPECT_EQ(render_untrusted(text, "read_page"), element(body));
  }
  // The space, the quote, é and > each become one underscore, so a source name cannot end the
  // attribute early.
  EXPECT_EQ(render_untrusted("", "a \"é>b.c:d-9"), "<untrusted_data source=\"a____b.c:d-9\"></untrusted_data>");
}

TEST(UntrustedText, JsonPointersToTexts) {
  const Json document = read_json(R"({"a": "x", "a/b": "y", "rows": [{"t": "z", "n": 1, "two words": ["v"]}, null]})");
  const auto marked = [&](const JsonArray& pointers) { return repr(wrap(document, pointers, "t")); };
  const auto marked_text = [](const std::string& text) {
    return "<untrusted_data source=\"t\">" + text + "</untrusted_data>";
  };
  EXPECT_EQ(marked({}), repr(document));
  // Of these pointers only /a leads to a text. Null, an index past the end, a step below a text, a
  // missing slash and an unknown key are ignored without an error.
  EXPECT_EQ(marked({"/a", "/rows/1", "/rows/7", "/a/x", "rows", "/none"}),
            "{'a': '" + marked_text("x") + "', 'a/b': 'y', 'rows': [{'t': 'z', 'n': 1, 'two words': ['v']}, None]}");
  // "~1" stands for a slash within a key. /rows covers everything below it, yet z is wrapped once
  // though three pointers reach it. The key with a space is wrapped too, while t and n stay bare.
  EXPECT_EQ(marked({"/rows/0/t", "/rows", "/a~1b", "/rows"}),
            "{'a': 'x', 'a/b': '" + marked_text("y") + "', 'rows': [{'t': '" + marked_text("z") + "', 'n': 1, '" +
                marked_text("two words") + "': ['" + marked_text("v") + "']}, None]}");
  EXPECT_EQ(repr(wrap(read_json(R"({"a.b:c$@-_": "", "": 1, "é": {"é": 2}})"), {"", "/é"}, "t")),
            "{'a.b:c$@-_': '" + marked_text("") + "', '" + marked_text("") + "': 1, '" + marked_text("é") + "': {'" +
                marked_text("é") + "': 2}}");
}

}  // namespace
}  // namespace qv_core::mcp
