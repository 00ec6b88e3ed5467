#include "qv_core/questions/verdicts.hpp"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include "tests/qv_sdk/test_clock.hpp"

namespace qv_core::questions {
namespace {

class RememberedVerdicts : public testing::Test {
 protected:
  void hear(const std::string& plugin_id, const std::string& url, const std::string& said = "mine") {
    verdicts.remember(plugin_id, verdicts.edition_of(plugin_id), url,
                      {{"url", "as sent"}, {"verdict", said}, {"size", 7}});
  }

  /// Returns those that are still remembered.
  std::string known(const std::vector<std::pair<std::string, std::string>>& asked) {
    std::string found;
    for (const auto& [plugin_id, url] : asked) {
      found += verdicts.recall(plugin_id, url) ? fmt::format("{} {}, ", plugin_id, url) : "";
    }
    return found;
  }

  boost::asio::io_context loop;
  TestClock clock{loop};
  Verdicts verdicts{clock};
};

TEST_F(RememberedVerdicts, AreCopiesOfAllThatWasSaidOfThisVeryAddress) {
  hear("a", "u");
  for (int times = 0; times < 2; ++times) {
    EXPECT_EQ(repr(*verdicts.recall("a", "u")), "{'url': 'u', 'verdict': 'mine', 'size': 7, 'cached': True}");
  }
  EXPECT_EQ(known({{"a", "u"}, {"a", "U"}, {"b", "u"}}), "a u, ");
}

TEST_F(RememberedVerdicts, AreAskedAnewAfterAMinuteWhereTheTroubleMayHavePassed) {
  for (const char* said : {"mine", "not_mine", "auth_required", "unreachable"}) {
    hear("a", said, said);
  }
  const std::vector<std::pair<std::string, std::string>> all{
      {"a", "mine"}, {"a", "not_mine"}, {"a", "auth_required"}, {"a", "unreachable"}};
  clock.advance(59);
  EXPECT_EQ(known(all), "a mine, a not_mine, a auth_required, a unreachable, ");
  clock.advance(1);
  EXPECT_EQ(known(all), "a mine, a not_mine, ");
}

TEST_F(RememberedVerdicts, DoNotOutliveWhatThePlugInWasWhenItWasAsked) {
  hear("a", "1");
  hear("b", "1");
  const auto late = [&](const std::string& plugin_id, std::uint64_t edition) {
    verdicts.remember(plugin_id, edition, "late", {{"verdict", "mine"}});
  };
  const std::uint64_t a = verdicts.edition_of("a");
  const std::uint64_t b = verdicts.edition_of("b");
  verdicts.forget("a");
  late("a", a);
  late("b", b);
  const std::vector<std::pair<std::string, std::string>> all{{"a", "1"}, {"b", "1"}, {"a", "late"}, {"b", "late"}};
  EXPECT_EQ(known(all), "b 1, b late, ");
  verdicts.forget_all();
  late("b", b);
  EXPECT_EQ(known(all), "");
}

TEST_F(RememberedVerdicts, StartOverWhenThereIsNoRoom) {
  for (std::size_t n = 0; n < PROBE_CACHE_LIMIT; ++n) {
    hear("a", std::to_string(n));
  }
  EXPECT_EQ(known({{"a", "0"}, {"a", "511"}}), "a 0, a 511, ");
  hear("a", "511");
  EXPECT_EQ(known({{"a", "0"}, {"a", "511"}}), "a 511, ");
}

}  // namespace
}  // namespace qv_core::questions
