// How a person hears of a newer version, beside a feed on this machine.

#include <gmock/gmock.h>

#include <atomic>
#include <future>

#include "qv_core/isotime.hpp"
#include "qv_sdk/version.hpp"
#include "tests/end_to_end/core_fixture.hpp"
#include "tests/loopback_site.hpp"

namespace {

using namespace qv_sdk::text;
using namespace std::chrono_literals;
using testing::ElementsAre;

// The feed on this machine stands in for the public one, and start_core points the core at it
// through QV_UPDATE_URL. Tests steer it with hangs and count what reached it with take_requests.
class UpdateNotices : public CoreFixture {
 protected:
  void start_core() {
    core.reset();
    core.emplace(home.path(), std::vector<std::string>(), std::vector{"QV_UPDATE_URL=" + feed.address()});
  }

  /// Of each request since the last call, whether it says that the installation is new.
  std::vector<bool> take_requests() {
    std::vector<bool> are_new;
    const std::vector<LoopbackSite::Request> requests = feed.requests();
    // The index outlasts the call, so a request is reported once, and a test can compare it with
    // the feed's total to notice a new one.
    for (; requests_seen < requests.size(); ++requests_seen) {
      are_new.push_back(requests[requests_seen].target.ends_with("&first=yes"));
    }
    return are_new;
  }

  std::string offered(const std::string& request = "GET /api/updates") {
    return to_text(ask(request)["latest"]["version"]);
  }

  // Atomic because a test changes it while the feed's handler polls it. It stands before the feed,
  // so that it is destroyed after the handler that reads it.
  std::atomic<bool> hangs = false;
  std::size_t requests_seen = 0;
  const LoopbackSite feed{[this](LoopbackSite::Visit& visit) {
    while (hangs) {
      visit.wait(1ms);
    }
    visit.respond("200 OK", "", R"({"version": "99.0.0", "critical": true})");
  }};
};

TEST_F(UpdateNotices, EventAndRestart) {
  hangs = true;
  start_core();
  // Once the request has arrived and hangs there, the core can't know of a newer version yet,
  // hence "None" below. The event stream is opened before the feed is let go, so the change can't
  // slip past it.
  wait_until([&] { return !feed.requests().empty(); });
  Events events(*core, "en");
  EXPECT_EQ(offered(), "None");
  hangs = false;
  events.until(R"(event: updates.changed
data: {"current": ")" +
               std::string(qv_sdk::VERSION) + R"(", "latest": {"version": "99.0.0", )");
  start_core();
  EXPECT_EQ(offered(), "99.0.0");
  EXPECT_EQ(offered("POST /api/updates/check"), "99.0.0");
  // The first start and the explicit check make one request each. The restart made none, so the
  // version it offered at once had been kept.
  EXPECT_THAT(take_requests(), ElementsAre(true, false));
  EXPECT_THAT(feed.requests().front().target, testing::StartsWith("/updates/quivane/latest?"));
}

TEST_F(UpdateNotices, DailyCheckAndItsSetting) {
  const auto start_after = [this](std::chrono::hours hours) {
    // The old core is gone before the file is replaced, and the new one reads it as it starts.
    core.reset();
    home.write("install/updates.json",
               R"({"first_done": true, "last_check": ")" + write_iso_date(qv_core::utc_now() - hours) + "\"}");
    start_core();
  };
  start_after(25h);
  wait_until([&] { return offered() == "99.0.0"; });
  EXPECT_EQ(take_requests().size(), 1);

  // After 10 hours no check is due, so the single request counted here is the one asked for by
  // hand.
  start_after(10h);
  EXPECT_EQ(offered("POST /api/updates/check"), "99.0.0");
  EXPECT_EQ(take_requests().size(), 1);

  ask("PATCH /api/settings/core", R"({"values": {"update_check": false}})");
  hangs = true;
  start_after(25h);
  std::optional<Client> person = core->client();
  person->send_request("POST /api/updates/check");
  wait_until([&] { return feed.requests().size() > requests_seen; });
  person.reset();  // who has left before the response, which counts all the same
  EXPECT_EQ(ask("GET /api/updates")["enabled"], Json(false));
  hangs = false;
  wait_until([&] { return offered() == "99.0.0"; });
  // The last check was 25 hours ago, yet the setting is off: only the person's own request reached
  // the feed.
  EXPECT_EQ(take_requests().size(), 1);
}

TEST_F(UpdateNotices, SilentFeedBlocksNothing) {
  hangs = true;
  start_core();
  const auto person = std::async([client = core->client()]() mutable { return client.ask("POST /api/updates/check"); });
  // One request is from the start and one from the person, and both are now stuck.
  wait_until([&] { return feed.requests().size() == 2; });
  const auto start_time = std::chrono::steady_clock::now();
  EXPECT_EQ(core->client().ask("GET /api/health").status, 200);
  core->stop();
  EXPECT_LT(std::chrono::steady_clock::now() - start_time, 8s);  // the feed has 10 s to respond
  person.wait();
}

}  // namespace
