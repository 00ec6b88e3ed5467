/*
 * Runs the setting checks over tables of JSON text, where a row holds the declaration of one
 * field, a value and the expected outcome. The first table turns accepted values and refusals
 * alike into text, so one column can expect either, while the tables on stored and default values
 * expect a plain yes or no. The last test looks at which values the download settings take over.
 */
#include "qv_core/settings/checks.hpp"

#include <gtest/gtest.h>

#include "qv_core/platform/environment.hpp"
#include "qv_core/settings/core_sections.hpp"
#include "qv_core/settings/schema.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "tests/refusal.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core::settings {
namespace {

using namespace qv_sdk::text;

/// A field "x" as a manifest declares it; `members` begin with its type.
qv_sdk::SettingField field(const std::string& members) {
  // The snippet lands right after "type":, so "integer", "max": 50 makes an integer field with
  // that limit.
  const Json section =
      read_json(R"([{"id": "s", "label": "l", "fields": [{"id": "x", "label": "l", "type": )" + members + "}]}]");
  return qv_sdk::parse_sections(section).front().fields.front();
}

TEST(SettingChecks, ValidateEachType) {
  const TemporaryFolder folder;
  // The full path of this file passes. The same path followed by a null character and x is refused
  // whole, not cut at the null.
  const std::string file = folder.write("tool", "");
  const std::string numbers = R"("integer", "min": 1, "max": 50)";
  // The number 1 is matched to the text option "1" and the text "2" to the number 2; the result
  // takes the option's own type.
  const std::string letters = R"("multi", "options": [{"value": "a"}, {"value": "b"}, {"value": "1"}, {"value": 2}])";
  // Neither option matches the pattern, yet both are accepted, so a listed value isn't held
  // against it.
  const std::string words = R"("choice", "pattern": "-", "options": [{"value": "en"}, {"value": 1080}])";
  const std::string secret = R"("secret", "pattern": "[a-z]+")";
  // The last column is the repr of the result or the text of the refusal. Numbers take the field's
  // type: 50.0 becomes 50 for an integer, 5 becomes 5.0 for a number. The digits for 1e30 are the
  // exact value of the nearest double.
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {R"("boolean")", "null", "x: a value is required; use reset to restore the default"},
      {R"("boolean")", "false", "False"},
      {R"("boolean")", "1", "x: expected true or false, got 1"},
      {R"("consent")", "true", "True"},
      {numbers, "50.0", "50"},
      {numbers, "true", "x: expected a number, got True"},
      {numbers, "\"5\"", "x: expected a number, got '5'"},
      {numbers, "NaN", "x: expected a number, got nan"},
      {numbers, "2.5", "x: expected a whole number, got 2.5"},
      {numbers, "0", "x: must be at least 1.0, got 0"},
      {numbers, "1e30", "x: must be at most 50.0, got 1000000000000000019884624838656"},
      {R"("integer")", "100000000000000000000", "100000000000000000000"},
      {R"("number")", "5", "5.0"},
      {letters, R"(["b", 1, "2"])", "['b', '1', 2]"},
      {letters, "[]", "[]"},
      {letters, "\"a\"", "x: expected a list of values, got 'a'"},
      {letters, R"(["a", "x", 7])", "x: ['x', '7'] is not among ['a', 'b', '1', 2]"},
      {letters, R"(["a", "a"])", "x: the same value appears twice in ['a', 'a']"},
      {words, "\"en\"", "'en'"},
      {words, "1080.0", "1080"},
      {words, "\"fr\"", "x: must be one of ['en', 1080], got 'fr'"},
      {words, "720", "x: expected text, got 720"},
      {R"("file")", "\" \"", "' '"},
      {R"("file")", '"' + file + '"', "'" + file + "'"},
      {R"("file")", R"("/tmp")", "x: there is no file at '/tmp'"},
      {R"("file")", '"' + file + R"(\u0000x")", "x: there is no file at '" + file + R"(\x00x')"},
      {R"("file")", R"("tool")", "x: there is no file at 'tool'"},
      {R"("dir")", R"(" ~/new ")", "' ~/new '"},
      {R"("dir")", R"("Downloads")", "x: a folder has to be a full path, got 'Downloads'"},
      {R"("text", "pattern": "[a-z]+")", R"("abc1")", "x: 'abc1' does not match [a-z]+"},
      {R"("text", "pattern": "(")", R"("a")", "x: cannot be checked against (: missing closing parenthesis"},
      {R"("text")", "5", "x: expected text, got 5"},
      {secret, R"("S3CRET")", "x: *** does not match [a-z]+"},
      {secret, "5", "x: expected text, got ***"},
      {R"("rules", "subjects": [{"id": "url", "ops": ["eq"]}])", "[]", "[]"},
  };
  for (const auto& [members, value, expected] : cases) {
    std::string result;
    try {
      result = repr(validate(field(members), read_json(value)));
    } catch (const SettingsError& error) {
      result = error.what();
    }
    EXPECT_EQ(result, expected) << members << ' ' << value;
  }
  const auto port = *built_in_registry("").schema_of(CORE).field_of(PORT);
  EXPECT_EQ(refusal<SettingsError>([&] { validate(port, 0); }), "port: must be at least 1, got 0");
}

// Looser than validate: 80 passes above a max of 50 and a file may be gone, but the value has to
// fit the type and, for choice and multi, the options.
TEST(SettingChecks, RepresentableStoredValues) {
  const std::tuple<std::string, std::string, bool> cases[] = {
      {R"("integer", "max": 50)", "80", true},
      {R"("integer")", "true", false},
      {R"("choice", "options": [{"value": "a"}, {"value": 1080}])", "1080.0", true},
      {R"("choice", "options": [{"value": "a"}])", "false", false},
      {R"("multi", "options": [{"value": "a"}])", R"(["a", "b"])", false},
      {R"("file")", R"("/gone")", true},
      {R"("text")", "null", false},
      {R"("rules", "subjects": [{"id": "url", "ops": ["eq"]}])", "\"text\"", false},
  };
  for (const auto& [members, value, expected] : cases) {
    EXPECT_EQ(representable(field(members), read_json(value)), expected) << members << ' ' << value;
  }
}

TEST(SettingChecks, DefaultWrittenDifferently) {
  // The value needs the real home folder because ~ in the default is expanded. With HOME as
  // /home/u, "/home/u//./Downloads/ " still counts as the default. /a/c/../b doesn't count as
  // /a/b, since c could be a link that leads elsewhere.
  const std::string home = platform::environment_value("HOME");
  const std::tuple<std::string, std::string, bool> cases[] = {
      {R"("dir", "default": "~/Downloads")", '"' + home + R"(//./Downloads/ ")", true},
      {R"("dir", "default": "/a/b")", R"("/a/c/../b")", false},
      {R"("dir", "default": "")", "\" \"", false},
      {R"("number", "default": 1)", "1.0", true},
      {R"("boolean", "default": 1)", "true", false},
      {R"("text")", "\"\"", false},
  };
  for (const auto& [members, value, expected] : cases) {
    EXPECT_EQ(is_default(field(members), read_json(value)), expected) << members << ' ' << value;
  }
}

TEST(CoreSettings, DownloadSettings) {
  const auto usual = download_settings_from({});
  EXPECT_EQ(usual.retry.attempts, 5);
  EXPECT_EQ(usual.max_redirects, 5);
  // The integer 5 is taken as 5.0. The text for the jitter and the 1 for the connect timeout are
  // passed over without an error.
  const auto chosen = download_settings_from(
      {{"retry_attempts", 3}, {"retry_max_delay", 5}, {"retry_jitter", "much"}, {"connect_timeout", 1}});
  EXPECT_EQ(chosen.retry.attempts, 3);
  EXPECT_EQ(chosen.retry.max_delay, 5.0);
  EXPECT_EQ(chosen.retry.jitter, 0.25);
  EXPECT_EQ(chosen.connect_timeout, usual.connect_timeout);
}

}  // namespace
}  // namespace qv_core::settings
