#include "qv_core/mcp/core_tools.hpp"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "tests/plugin_files.hpp"

namespace qv_core::mcp {
namespace {

using namespace qv_sdk::text;

TEST(IdentifyTool, AdviceAndLocalAddresses) {
  const TemporaryFolder home;
  write_plugin(home, "plugins/cook", R"("offers_tools": true)");
  write_plugin(home, "plugins/master");
  // The test relies on cook coming before master, since verdicts are matched to plugins by
  // position.
  auto installed = plugins::discover_plugins(home.path() / "plugins").installed;
  ASSERT_EQ(installed.size(), 2);

  std::vector<std::string> verdicts;  // of the two, in that order
  std::string asked_source;
  loop::EventLoop loop;
  const auto tools = core_tools(
      {.pool = loop.pool(),
       .ask = [&](std::string source) -> awaitable<std::vector<questions::Candidate>> {
         asked_source = std::move(source);
         std::vector<questions::Candidate> candidates;
         candidates.reserve(verdicts.size());
         // Fewer verdicts than plugins yield fewer candidates, so an empty list means that no
         // plugin answered.
         for (std::size_t i = 0; i < verdicts.size(); ++i) {
           candidates.push_back({installed[i], read_json("{" + verdicts[i] + "}").as<JsonObject>()});
         }
         co_return candidates;
       },
       .matching = [&](std::string_view /*source*/) { return installed; },
       .words =
           [](const qv_sdk::Manifest* plugin, std::string_view key, const JsonObject& params, std::string_view locale) {
             return fmt::format("{} {}{} {}", plugin->id, key, repr(params), locale);
           },
       .window = {},
       .browser = {},
       .language = {},
       .resolve = [](std::string_view host) -> std::vector<std::string> {
         // One public and one private address: a single private one must be enough to count the
         // host as local.
         return host == "inside.example" ? std::vector<std::string>{"1.1.1.1", "10.0.0.1"}
                : qv_sdk::is_ipv4_literal(host) || qv_sdk::is_ipv6_literal(host) || host == "localhost"
                    ? qv_sdk::addresses_of(host)
                    : std::vector<std::string>();
       }});
  const auto identify = [&](std::string_view url) { return tools[0].handler({{"url", url}}); };

  constexpr const char* MINE = R"("verdict": "mine")";
  // Sits on the boundary: from cook, 0.5 still counts as generic, while the 0.51 of RECIPE gives
  // recipe_exists.
  constexpr const char* GENERIC = R"("verdict": "mine", "weight": 0.5)";
  constexpr const char* RECIPE = R"("verdict": "mine", "weight": 0.51)";
  struct Case {
    std::vector<std::string> verdicts;
    const char* advice;
  };
  // The first verdict is cook's, which takes recipes, the second master's, which does not. With
  // GENERIC and MINE, master's default weight of 1.0 beats 0.5, so the advice is no_recipe_needed;
  // at 0.4 master loses and it is generic_only. When cook declines, a weight of 0 from master
  // still wins, but -1 does not.
  const Case cases[] = {
      {{}, "generic_only"},
      {{GENERIC, R"("verdict": "auth_required")"}, "generic_only"},
      {{GENERIC, MINE}, "no_recipe_needed"},
      {{GENERIC, R"("verdict": "mine", "weight": 0.4)"}, "generic_only"},
      {{GENERIC, R"("verdict": "mine", "weight": 0)"}, "generic_only"},
      {{R"("verdict": "not_mine")", R"("verdict": "mine", "weight": 0)"}, "no_recipe_needed"},
      {{R"("verdict": "not_mine")", R"("verdict": "mine", "weight": -1)"}, "generic_only"},
      {{RECIPE, GENERIC}, "recipe_exists"},
      {{MINE, R"("verdict": "mine", "weight": true)"}, "recipe_exists"},
  };
  loop.run([&]() -> awaitable<void> {
    for (const auto& [case_verdicts, advice] : cases) {
      verdicts = case_verdicts;
      const auto answer = co_await identify(" site.example/a ");
      // The surrounding spaces are gone and the missing scheme has become https.
      EXPECT_EQ(asked_source, "https://site.example/a");
      EXPECT_EQ(to_text(answer.result["advice"]), advice) << testing::PrintToString(case_verdicts);
    }

    // Without a verdict the candidate is reported as unreachable, and null params reach the
    // wording callback as an empty object, hence "k{}" in the reason.
    verdicts = {R"("suggested_name": "n", "error_key": "k", "params": null, "item_count": 3)"};
    const auto answer = co_await identify("URL:magnet:?xt=1");
    EXPECT_EQ(asked_source, "URL:magnet:?xt=1");
    EXPECT_EQ(repr(answer.result["candidates"]),
              "[{'plugin': 'cook', 'name': 'cook', 'verdict': 'unreachable', 'takes_recipes': True, 'weight': 1.0, "
              "'reason': 'cook k{} en', 'suggested_name': 'n', 'item_count': 3}]");
    // The suggested name and the reason are marked as untrusted text, by JSON pointers into the
    // result.
    EXPECT_EQ(repr(answer.untrusted), "['/candidates/0/suggested_name', '/candidates/0/reason']");

    // Emptied so that the check after the loop can tell whether any of these addresses was passed
    // on.
    asked_source.clear();
    // Many spellings of local targets: no scheme, too few or too many slashes, a backslash before
    // the @, a line break inside the address, a URL: prefix, an IPv6 zone, and plain files.
    for (const char* local_address :
         {"http://inside.example/", "https://127.0.0.1", "192.168.1.1/x", "[::1]:80/x", "localhost/x", "LOCALHOST:8765",
          "a.localhost/x", R"(http://127.0.0.1\@site.example/)", "http:/127.0.0.1/x", "HTTPS:///127.0.0.1",
          "http://[fe80::1%25eth0]/", "::1/x", "URL:http://127.0.0.1/", "<url: http://127.0.0.1>",
          "http://127.0.\n0.1/", "file:///etc/hostname", "URL:FILE:/etc/hostname", "/etc/hostname", "//127.0.0.1/"}) {
      const auto tool_result = co_await identify(local_address);
      EXPECT_EQ(to_text(tool_result.result["advice"]), "not_asked") << local_address;
      EXPECT_EQ(repr(tool_result.result["candidates"]),
                "[{'plugin': 'cook', 'name': 'cook', 'verdict': 'not_asked', 'takes_recipes': True}, {'plugin': "
                "'master', 'name': 'master', 'verdict': 'not_asked', 'takes_recipes': False}]");
    }
    EXPECT_EQ(asked_source, "");
  }());
}

}  // namespace
}  // namespace qv_core::mcp
