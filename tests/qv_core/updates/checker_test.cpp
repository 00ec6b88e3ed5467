/*
 * Drives an UpdateChecker with a simulated clock and a feed that answers from a field, and
 * compares the hours at which the feed was asked. The callbacks append to the texts requests and
 * changes; after() moves the clock and hands out the requests made meanwhile. Stopping and
 * starting again in the same folder shows what updates.json carries over from one run to the next.
 */
#include "qv_core/updates/checker.hpp"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>

#include "qv_core/isotime.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/version.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/qv_sdk/test_clock.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core::updates {
namespace {

using qv_sdk::text::Instant;
using qv_sdk::text::Json;

constexpr double HOUR = 3600;

/// A checker with a feed that records how many hours after the start of the core it was asked.
class UpdateCheckerTest : public testing::Test {
 protected:
  // Stopping takes a run of the loop, so it is done here, while the members that the callbacks use
  // still exist.
  void TearDown() override { stop_checker(); }

  void start_checker() {
    // Hours are counted from each start, so a request made right after a restart reads "@0" again.
    start_of_core = clock.monotonic();
    checker.emplace(
        UpdateChecker::Services{
            .ask = std::bind_front(&UpdateCheckerTest::answer, this),
            .enabled = [this] { return can_read_setting ? is_enabled : throw std::runtime_error("no switch"); },
            .changed = [this] { changes += to_text(checker->status()["latest"]["version"]) + ' '; },
            .now = [this] { return now(); },
            .executor = loop.get_executor(),
            .clock = clock},
        UpdateStateFile(home.path()));
    checker->start();
  }
  void stop_checker() {
    if (checker) {
      // An io_context that ran out of work stays stopped, and without restart() the run() below
      // would return at once and stop() would never be carried out.
      loop.restart();
      boost::asio::co_spawn(loop, checker->stop(), boost::asio::detached);
      loop.run();
      checker.reset();
    }
  }

  awaitable<CheckResult> answer(bool is_new_installation) {
    requests += fmt::format("{}@{:g} ", is_new_installation ? "first" : "again",
                            (clock.monotonic() - start_of_core).count() / HOUR);
    co_return feed;
  }

  // Wall time follows the test clock, so advancing moves both; clock_offset shifts the wall clock
  // alone.
  Instant now() const { return start + clock_offset + std::chrono::seconds(std::lround(clock.monotonic().count())); }

  /// Lets so many hours pass, and returns when the feed was asked meanwhile.
  std::string after(double hours) {
    clock.advance(hours * HOUR);
    return std::exchange(requests, {});
  }

  const TemporaryFolder home;
  boost::asio::io_context loop;
  TestClock clock{loop};
  const Instant start = *parse_iso("2026-03-01T10:00:00Z");
  std::chrono::hours clock_offset{};  ///< how far the wall clock is ahead of the loop's
  ClockSeconds start_of_core;
  bool is_enabled = true;
  bool can_read_setting = true;
  CheckResult feed{.reached = true};
  std::string requests;
  std::string changes;
  // Declared after the loop, the clock and the texts, so it is destroyed before them.
  std::optional<UpdateChecker> checker;
  LogCapture logged;
};

TEST_F(UpdateCheckerTest, DailyCheckAndFirstCheck) {
  feed.reached = false;
  start_checker();
  // An attempt that did not reach the feed leaves the first check undone, so the next one says
  // "first" again, even after a restart.
  EXPECT_EQ(after(25), "first@0 first@24 ");
  stop_checker();
  feed.reached = true;
  start_checker();
  EXPECT_EQ(after(23), "first@0 ");
  stop_checker();
  start_checker();
  // The last attempt was 23 hours before this start, so one hour is left, and the next check
  // follows a day later.
  EXPECT_EQ(after(26), "again@1 again@25 ");
  is_enabled = false;
  EXPECT_EQ(after(47), "");
  is_enabled = true;
  EXPECT_EQ(after(2), "again@74 ");  // the switch is read once an hour
  // The wall clock now shows a full day since the check at 74. This is noticed when the current
  // hour of waiting ends, at 76.
  clock_offset += std::chrono::hours(23);
  EXPECT_EQ(after(1), "again@76 ");
}

TEST_F(UpdateCheckerTest, DayBeginsWithLastAttempt) {
  // Each case pairs the hours since the stored attempt with the requests of the next 14 hours. 10
  // leaves 14; 23.995 leaves 18 seconds, which are raised to 60, or 0.0166667 hours.
  const std::pair<double, const char*> cases[] = {
      {10, "again@14 "},
      {25, "again@0 "},
      {23.995, "again@0.0166667 "},  // a wait lasts at least a minute
      {-1, "again@0 "},              // the clock was set back
  };
  for (const auto& [hours_ago, expected] : cases) {
    const auto last = now() - std::chrono::seconds(std::lround(hours_ago * HOUR));
    // The number 1 counts as true for first_done, hence "again" in the expected texts.
    home.write("updates.json",
               fmt::format(R"({{"last_check": "{}", "first_done": 1}})", qv_sdk::text::write_iso_date(last)));
    start_checker();
    EXPECT_EQ(after(14), expected) << hours_ago;
    stop_checker();
  }
}

TEST_F(UpdateCheckerTest, NewOfferPublishedAndStored) {
  feed.info = UpdateInfo{.version = "99.0.0", .release_date = "1 M\u00e4rz", .url = "https://a/", .critical = true};
  start_checker();
  // The feed is asked at hours 0 and 24 with the same offer, but only the first answer is reported
  // as a change.
  after(24);
  EXPECT_EQ(std::exchange(changes, {}), "99.0.0 ");
  feed.info->notes_url = "notes";
  after(24);
  EXPECT_EQ(std::exchange(changes, {}), "99.0.0 ");
  // The feed now counts as unreached. The stored offer must survive that, with "reachable" false
  // and last_check three days after the start.
  const CheckResult offer = std::exchange(feed, {});
  after(24);
  stop_checker();
  EXPECT_EQ(qv_sdk::read_file(home.path() / "updates.json"), R"({
  "last_check": "2026-03-04T10:00:00+00:00",
  "first_done": true,
  "reachable": false,
  "latest": {
    "version": "99.0.0",
    "release_date": "1 M\u00e4rz",
    "url": "https://a/",
    "notes_url": "notes",
    "critical": true
  }
})");
  EXPECT_EQ(std::filesystem::status(home.path() / "updates.json").permissions(), std::filesystem::perms(0600));
  start_checker();
  EXPECT_EQ(checker->status()["latest"], Json(offer.info->as_dict()));

  // The installed version is no offer, so the stored one is cleared and the change is reported as
  // None.
  feed = {.reached = true, .info = UpdateInfo{.version = std::string(qv_sdk::VERSION)}};
  after(24);
  EXPECT_EQ(std::exchange(changes, {}), "None ");
  EXPECT_EQ(repr(checker->status()), fmt::format("{{'current': '{}', 'latest': None, 'enabled': True, "
                                                 "'checked_at': '2026-03-05T10:00:00+00:00', 'reachable': True}}",
                                                 qv_sdk::VERSION));
}

TEST_F(UpdateCheckerTest, InstalledOfferForgotten) {
  // A stored offer that equals the installed version is dropped on loading, without a check and
  // without a call of changed.
  home.write("updates.json", fmt::format(R"({{"latest": {{"version": "{}"}}}})", qv_sdk::VERSION));
  is_enabled = false;
  start_checker();
  EXPECT_EQ(checker->status()["latest"], Json());
  EXPECT_EQ(changes, "");
}

TEST_F(UpdateCheckerTest, CheckNowIfDisabled) {
  is_enabled = false;
  start_checker();
  EXPECT_EQ(after(100), "");
  // The spawned check runs once after() drives the loop, so it is recorded at hour 100; the hours
  // that follow add no regular check.
  boost::asio::co_spawn(loop, checker->check_now(), boost::asio::detached);
  EXPECT_EQ(after(100), "first@100 ");
}

TEST_F(UpdateCheckerTest, ContinuesAfterErrors) {
  home.write("updates.json",
             fmt::format(R"({{"last_check": "{}"}})", qv_sdk::text::write_iso_date(now() - std::chrono::hours(10))));
  can_read_setting = false;
  start_checker();
  after(0);
  EXPECT_EQ(logged.take(), "an update check failed\nstd::runtime_error: no switch\n");
  can_read_setting = true;
  // The failed round is repeated after a minute. Without first_done in the file the check is still
  // a first one, and is due although the last was only 10 hours ago.
  EXPECT_EQ(after(1), "first@0.0166667 ");
  stop_checker();

  for (const char* content : {"", "{", "\xef\xbb\xbf{}", "\xff"}) {
    home.write("updates.json", content);
    start_checker();
    EXPECT_EQ(after(0), "first@0 ");
    EXPECT_TRUE(logged.take().starts_with("the update state could not be read (")) << content;
    stop_checker();
  }
  // These files are valid JSON without usable values; they count as an empty state, and nothing is
  // logged.
  for (const char* content : {"[]", R"({"last_check": null, "latest": {"url": "a"}})"}) {
    home.write("updates.json", content);
    start_checker();
    EXPECT_EQ(after(0), "first@0 ");
    stop_checker();
  }
  EXPECT_EQ(logged.take(), "");

  std::filesystem::remove(home.path() / "updates.json");
  // A folder in place of the file makes each write fail, yet the daily rhythm goes on from memory.
  home.write("updates.json/is a folder", "");
  start_checker();
  EXPECT_EQ(after(25), "first@0 again@24 ");
  EXPECT_NE(logged.take().find("\nthe update state could not be written ("), std::string::npos);
}

}  // namespace
}  // namespace qv_core::updates
