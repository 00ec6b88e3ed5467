/*
 * Drives an EngineUpdater through days of plug-in checks on an io_context, with time taken from a
 * test clock. The updater reaches the fixture through callbacks: `update` notes the plug-in and
 * hour in `checks`, and `now` derives a wall clock from the same test clock. A test starts the
 * updater, moves time on with after() and compares the text it returns. TearDown stops the updater
 * while everything it refers to still exists.
 */
#include "qv_core/engines/updater.hpp"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>

#include "qv_core/isotime.hpp"
#include "tests/plugin_files.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/qv_sdk/test_clock.hpp"

namespace qv_core::engines {
namespace {

using qv_sdk::text::Instant;

constexpr double HOUR = 3600;

/// Two plug-ins with an engine each, whose updates only record the hour.
class EngineUpdaterTest : public testing::Test {
 protected:
  EngineUpdaterTest() {
    for (const char* plugin_id : {"one", "two"}) {
      home.write(std::filesystem::path("plugins") / plugin_id / "libs.txt", "lib==1.0");
      installed.push_back(std::make_shared<qv_sdk::Manifest>(
          qv_sdk::load_manifest(write_plugin(home, std::filesystem::path("plugins") / plugin_id,
                                             R"("engine_updates": [{"package": "lib", "channel": "stable"}])"))));
    }
  }
  // An io_context that has run out of work stays stopped, so without the restart run() would
  // return at once and stop() would get nowhere.
  void TearDown() override {
    loop.restart();
    boost::asio::co_spawn(loop, updater.stop(), boost::asio::detached);
    loop.run();
  }

  awaitable<void> update(Engine engine, std::filesystem::path /*plugin_dir*/, Instant /*now*/) {
    if (engine.plugin_id == failing_plugin) {
      throw std::logic_error("a fault of ours");
    }
    checks += fmt::format("{}@{} ", engine.plugin_id, clock.monotonic().count() / HOUR);
    // The flag is cleared as it is read. Otherwise the repeated check would settle the plug-ins
    // again, and so on without end.
    if (std::exchange(reload_during_check, false)) {
      store.settle(installed, home.path() / "plugins");
    }
    co_return;
  }

  // With the loop at 2.5 hours and an offset of 22, this is 9000 + 79200 seconds after the start,
  // 10:30 on the next day.
  Instant now() const {
    return start + std::chrono::seconds(std::lround(clock.monotonic().count() + clock_offset * HOUR));
  }

  /// Lets so many hours pass, and returns the checks that were made meanwhile.
  std::string after(double hours) {
    clock.advance(hours * HOUR);
    return std::exchange(checks, {});
  }

  const TemporaryFolder home;
  Manifests installed;
  boost::asio::io_context loop;
  TestClock clock{loop};
  const Instant start = *parse_iso("2026-03-01T10:00:00Z");
  double clock_offset = 0;  ///< hours by which the wall clock is ahead of the loop's
  bool is_enabled = true;
  std::string failing_plugin;
  bool reload_during_check = false;  ///< whether the plug-ins are read again during the next check
  std::string checks;
  EngineStore store{home.path() / "engines", [](const auto& work) { work(); }, [](const std::string&) {}};
  // The callbacks read the fixture's fields at each call, so a test can change them while the
  // updater runs.
  EngineUpdater updater{{.store = store,
                         .manifests = [this] { return installed; },
                         .enabled = [this] { return is_enabled; },
                         .update = std::bind_front(&EngineUpdaterTest::update, this),
                         .now = [this] { return now(); },
                         .executor = loop.get_executor(),
                         .clock = clock}};
  LogCapture logged;
};

TEST_F(EngineUpdaterTest, DailyCheckOfEachPlugin) {
  // "one" is due at hour 1, a day after this check, while "two" has none noted and is due at once.
  // Each then keeps its own daily rhythm.
  store.note_check("one", start - std::chrono::hours(23));
  updater.start();
  EXPECT_EQ(after(0), "two@0 ");
  EXPECT_EQ(after(23), "one@1 ");
  EXPECT_EQ(after(26), "two@24 one@25 two@48 one@49 ");
}

TEST_F(EngineUpdaterTest, WallClockChanges) {
  updater.start();
  EXPECT_EQ(after(2.5), "one@0 two@0 ");
  clock_offset = 22;  // the machine's night
  // At hour 2.5 the wall clock jumps to 24.5, more than a day after the checks at 0. The updater
  // notices by hour 3, so it doesn't sleep through the whole day on the loop's clock.
  EXPECT_EQ(after(1), "one@3 two@3 ");
  for (const double offset : {1e6, -1e6, 0.0}) {
    clock_offset = offset;
    // After a jump back the last check lies in the future, which mustn't hold up the next one.
    EXPECT_NE(after(1), "") << offset;
    EXPECT_EQ(after(22), "") << offset;
  }
  EXPECT_NE(after(2), "");
}

TEST_F(EngineUpdaterTest, WakeAfterSettingChanged) {
  is_enabled = false;
  updater.start();
  EXPECT_EQ(after(30), "");
  is_enabled = true;
  EXPECT_EQ(after(0.5), "");
  updater.wake();
  EXPECT_EQ(after(0), "one@30.5 two@30.5 ");
}

TEST_F(EngineUpdaterTest, CheckRepeatedAfterPluginReload) {
  reload_during_check = true;
  updater.start();
  // A check during which the plug-ins are settled doesn't count for the day, so "one" is checked
  // again before "two" has its turn.
  EXPECT_EQ(after(0), "one@0 one@0 two@0 ");
  EXPECT_EQ(after(24), "one@24 two@24 ");
}

TEST_F(EngineUpdaterTest, ContinuesAfterErrors) {
  home.write("engines/one/state.json", "{");
  failing_plugin = "two";
  updater.start();
  EXPECT_EQ(after(23), "");
  EXPECT_EQ(logged.take(), "The engine check of two failed\nstd::logic_error: a fault of ours\n");

  // With a plain file in place of the folder, the time of the next check, at hour 24, can't be
  // stored.
  std::filesystem::remove_all(home.path() / "engines/two");
  home.write("engines/two", "a file where the folder should be");
  EXPECT_EQ(after(24), "");
  const std::string lines = logged.take();
  EXPECT_NE(lines.find("\nEngines of two: the time of the check is not written: "), std::string::npos) << lines;
  // Two lines come from the failed check and one from the unwritten time. Another try would add
  // more.
  EXPECT_EQ(std::ranges::count(lines, '\n'), 3);  // it isn't tried again on the same day
}

}  // namespace
}  // namespace qv_core::engines
