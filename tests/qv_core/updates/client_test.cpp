/*
 * Checks what UpdateClient sends and how it reads the answers, using a small site on the loopback
 * address. check() makes one request in an event loop of its own and reduces the result to a text,
 * which the tests compare together with the log.
 */
#include "qv_core/updates/client.hpp"

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/text/json.hpp"
#include "qv_sdk/version.hpp"
#include "tests/loopback_site.hpp"
#include "tests/qv_sdk/logged.hpp"

namespace qv_core::updates {
namespace {

/// Returns what a check at this address finds: "unreached", "nothing" or the offer.
std::string check(const std::string& feed, bool is_new_installation = false) {
  loop::EventLoop loop;
  qv_sdk::http::Client client(loop.executor());
  const UpdateClient updates(client, feed);
  CheckResult result;
  const auto ask = [&]() -> awaitable<void> { result = co_await updates.latest(is_new_installation); };
  loop.run(ask());
  // An offer is shown first; without one, reached tells an answer that offers nothing from no
  // answer at all.
  return result.info ? repr(result.info->as_dict()) : result.reached ? "nothing" : "unreached";
}

TEST(UpdateFeed, RequestAddressAndHeaders) {
  const LoopbackSite feed([](LoopbackSite::Visit& visit) { visit.respond("404 Not Found"); });
  check(feed.address(""));
  check(feed.address(""), true);
  const std::vector<LoopbackSite::Request> requests = feed.requests();
  EXPECT_THAT(requests.at(0).target,
              testing::MatchesRegex(
                  fmt::format("/updates/quivane/latest\\?from={}&os=linux&arch=(x64|arm64)", qv_sdk::VERSION)));
  EXPECT_EQ(requests.at(1).target, requests.at(0).target + "&first=yes");
  for (const auto& [name, value] : requests.at(1).headers) {
    EXPECT_TRUE(name == "Host" || value == "*/*" || value == "identity") << name << ": " << value;
  }
}

TEST(UpdateFeed, ResponsesAndErrors) {
  // The second row shows how odd types are read: the number 7 becomes '7', null becomes an empty
  // text, and the text "false" becomes True because it is not empty.
  const struct {
    const char* status;
    const char* body;
    const char* found;
    const char* logged;
  } cases[] = {
      {"200 OK", R"({"version": "7.0.0", "more": 1})",
       "{'version': '7.0.0', 'release_date': '', 'url': '', 'notes_url': '', 'critical': False}", ""},
      {"200 OK", R"({"version": 7, "release_date": "1 May", "url": "u", "notes_url": null, "critical": "false"})",
       "{'version': '7', 'release_date': '1 May', 'url': 'u', 'notes_url': '', 'critical': True}", ""},
      {"404 Not Found", R"({"version": "7.0.0"})", "nothing", "the update feed answered 404\n"},
      {"302 Found", "", "nothing",
       "the update feed answered something unreadable: Expecting value: line 1 column 1 (char 0)\n"},
      {"200 OK", "[1]", "nothing",
       "the update feed answered something unreadable: the feed answered something that is not an object\n"},
      {"200 OK", R"({"version": ""})", "nothing",
       "the update feed answered something unreadable: the feed answered without a version\n"},
  };
  for (const auto& [status, body, found, logged] : cases) {
    const LoopbackSite feed([answer = std::pair(status, body)](LoopbackSite::Visit& visit) {
      visit.respond(answer.first, "Location: /elsewhere\r\n", answer.second);
    });
    LogCapture log;
    EXPECT_EQ(check(feed.address("")), found);
    EXPECT_EQ(log.take(), logged);
    // Each answer carries a Location header, so a single request shows that the 302 was not
    // followed. Its empty body is parsed instead, which explains the JSON error in the log.
    EXPECT_EQ(feed.requests().size(), 1);
  }
  // An address where nothing answers and an empty address both end as "unreached", not as an
  // exception.
  EXPECT_EQ(check("http://127.0.0.1:1"), "unreached");
  EXPECT_EQ(check(""), "unreached");
}

}  // namespace
}  // namespace qv_core::updates
