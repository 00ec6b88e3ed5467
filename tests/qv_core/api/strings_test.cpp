#include "qv_core/api/strings.hpp"

#include <gmock/gmock.h>

#include <set>

#include "qv_sdk/manifest.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/split.hpp"

namespace qv_core::api {
namespace {

namespace i18n = qv_sdk::i18n;
using namespace qv_sdk::text;

/// Returns all that follows an opening brace, so that a mistyped placeholder shows too.
std::multiset<std::string> placeholders(std::string_view wording) {
  std::multiset<std::string> names;
  for (consume_until(wording, "{"); !wording.empty(); consume_until(wording, "{")) {
    names.emplace(consume_until(wording, "}"));
  }
  return names;
}

TEST(Translations, KeysAndPlaceholdersInEveryLocale) {
  std::set<std::string_view> keys;
  for (const i18n::Dictionary* dictionary : {&i18n::COMMON, &CORE}) {
    const JsonObject tables = dictionary->to_dict();
    EXPECT_EQ(repr(array_of(tables, &JsonMember::name)),
              "['en', 'de', 'es', 'fr', 'it', 'pt', 'pl', 'ja', 'ko', 'zh', 'zh-hant', 'uk', 'ru']");
    for (const i18n::Entry& entry : dictionary->entries) {
      EXPECT_TRUE(keys.insert(entry.key).second) << entry.key << " is hidden by an earlier entry";
      for (const auto& [locale, table] : tables) {
        const auto& wording = table[entry.key].as<std::string>();
        EXPECT_NE(wording, "") << locale << ' ' << entry.key;
        EXPECT_EQ(wording == entry.en, locale == "en") << locale << ' ' << entry.key;
        EXPECT_EQ(placeholders(wording), placeholders(entry.en)) << locale << ' ' << entry.key;
      }
    }
  }
  for (const std::string_view op : TEXTS<qv_sdk::RuleOp>) {
    EXPECT_TRUE(keys.contains("rule.op." + std::string(op))) << op;
  }
}

TEST(Translations, LookupOrderAndFallbacks) {
  qv_sdk::Manifest plugin;
  plugin.i18n = i18n::read_tables(read_json(R"({"en": {"run.started": "own {seconds}", "download.timeout": "own"}})"));
  const std::tuple<const qv_sdk::Manifest*, const char*, const char*, const char*> cases[] = {
      {&plugin, "run.started", "pl", "own 30"},
      {nullptr, "run.started", "pl-PL", "Przebieg się zaczął"},
      {nullptr, "run.started", "tlh", "The run began"},
      {&plugin, "download.timeout", "uk", "Сайт не відповів вчасно"},
      {&plugin, "run.worker_silent", "zh-hant", "外掛不出聲了，已被結束。等待秒數: 30"},
      {&plugin, "no.words", "en", "no.words {'seconds': 30}"},
  };
  for (const auto& [manifest, key, locale, expected] : cases) {
    EXPECT_EQ(render(manifest, key, {{"seconds", 30}}, locale), expected);
  }
  EXPECT_EQ(render(nullptr, "agent.identify", {{"url", "http://anna:secret@a.b"}}), "Asked who takes http://a.b");
}

}  // namespace
}  // namespace qv_core::api
