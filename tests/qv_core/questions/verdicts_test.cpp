/*
 * Checks how long the core keeps the answers that plug-ins gave about addresses. A test clock is
 * moved by hand, so expiry is reached without waiting, and the tests see the cache solely through
 * what recall still returns. An answer is stored with a generation of its plug-in, by which one
 * that arrives after a forget is refused.
 */
#include "qv_core/questions/verdicts.hpp"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include "tests/qv_sdk/test_clock.hpp"

namespace qv_core::questions {
namespace {

class VerdictCache : public testing::Test {
 protected:
  // Reads the generation at the moment of storing, so no forget can lie between the two and the
  // answer is taken.
  void remember(const std::string& plugin_id, const std::string& url, const std::string& verdict = "mine") {
    verdicts.remember(plugin_id, verdicts.generation_of(plugin_id), url,
                      {{"url", "as sent"}, {"verdict", verdict}, {"size", 7}});
  }

  /// Returns those that are still remembered.
  std::string remembered(const std::vector<std::pair<std::string, std::string>>& asked) {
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

TEST_F(VerdictCache, RecallByPluginAndAddress) {
  remember("a", "u");
  // A recall must not use the entry up. The address in the result is the one asked for, "u", not
  // the stored "as sent".
  for (int times = 0; times < 2; ++times) {
    EXPECT_EQ(repr(*verdicts.recall("a", "u")), "{'url': 'u', 'verdict': 'mine', 'size': 7, 'cached': True}");
  }
  EXPECT_EQ(remembered({{"a", "u"}, {"a", "U"}, {"b", "u"}}), "a u, ");
}

TEST_F(VerdictCache, TemporaryVerdictsExpire) {
  for (const char* verdict : {"mine", "not_mine", "auth_required", "unreachable"}) {
    remember("a", verdict, verdict);
  }
  const std::vector<std::pair<std::string, std::string>> all{
      {"a", "mine"}, {"a", "not_mine"}, {"a", "auth_required"}, {"a", "unreachable"}};
  clock.advance(59);
  EXPECT_EQ(remembered(all), "a mine, a not_mine, a auth_required, a unreachable, ");
  // At 60 seconds the two temporary answers go, while the other two stay.
  clock.advance(1);
  EXPECT_EQ(remembered(all), "a mine, a not_mine, ");
}

TEST_F(VerdictCache, ForgottenWhileQuestionIsOpen) {
  remember("a", "1");
  remember("b", "1");
  const auto remember_late = [&](const std::string& plugin_id, std::uint64_t generation) {
    verdicts.remember(plugin_id, generation, "late", {{"verdict", "mine"}});
  };
  // Both are taken while the question is open: forget("a") outdates the first, forget_all the
  // second too.
  const std::uint64_t a = verdicts.generation_of("a");
  const std::uint64_t b = verdicts.generation_of("b");
  verdicts.forget("a");
  remember_late("a", a);
  remember_late("b", b);
  const std::vector<std::pair<std::string, std::string>> all{{"a", "1"}, {"b", "1"}, {"a", "late"}, {"b", "late"}};
  EXPECT_EQ(remembered(all), "b 1, b late, ");
  verdicts.forget_all();
  remember_late("b", b);
  EXPECT_EQ(remembered(all), "");
}

TEST_F(VerdictCache, SizeLimit) {
  for (std::size_t n = 0; n < PROBE_CACHE_LIMIT; ++n) {
    remember("a", std::to_string(n));
  }
  EXPECT_EQ(remembered({{"a", "0"}, {"a", "511"}}), "a 0, a 511, ");
  // The cache is full, so storing again drops "0", although "511" is already there.
  remember("a", "511");
  EXPECT_EQ(remembered({{"a", "0"}, {"a", "511"}}), "a 511, ");
}

}  // namespace
}  // namespace qv_core::questions
