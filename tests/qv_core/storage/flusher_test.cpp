/*
 * Simulates power cuts to check which rows a Flusher has made durable, and when. A listener on
 * fdatasync copies each flushed file of the live folder to a second folder, which thus holds what
 * the disk is sure to have. The tests commit rows on the event loop, wait for the flusher or poll
 * for a new log, and count the rows that the worst mix of live and flushed files would keep. The
 * listener also counts flushes on the loop's own thread, which must stay at zero while the loop
 * runs.
 */
#include "qv_core/storage/flusher.hpp"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <fstream>
#include <thread>

#include "qv_core/storage/connection.hpp"
#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/support/files.hpp"
#include "tests/qv_core/storage/flushes.hpp"
#include "tests/qv_core/storage/storage.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core::storage {
namespace {

namespace fs = std::filesystem;

class FlusherTest : public testing::Test {
 protected:
  /// Returns how many rows are left after a power cut. Of each file, the disk may have all that was written, or only
  /// what was flushed. Checks that each combination leaves a sound database, and returns the number of the worst.
  std::int64_t left_by_power_cut() const {
    std::int64_t fewest = std::numeric_limits<std::int64_t>::max();
    for (const auto& [database, log] : {std::pair(live, live), {live, flushed}, {flushed, live}, {flushed, flushed}}) {
      const TemporaryFolder cut;
      fs::copy_file(database / "core.db", cut.path() / "core.db");
      fs::copy_file(log / "core.db-wal", cut.path() / "core.db-wal");
      Database left = open_database(cut.path() / "core.db");
      EXPECT_EQ(left.value<std::string>("PRAGMA integrity_check"), "ok");
      fewest = std::min(fewest, left.value<std::int64_t>("SELECT COUNT(*) FROM t"));
    }
    return fewest;
  }

  /// Returns the log's header, which differs for each new log.
  std::string head_of_log() const {
    return qv_sdk::platform::File(live / "core.db-wal", qv_sdk::platform::File::Use::READ).read(0, 32);
  }

  const TemporaryFolder home;
  const fs::path live = home.path() / "live";
  const fs::path flushed = home.path() / "flushed";
  int waits_of_loop = 0;
  const std::thread::id loop_thread = std::this_thread::get_id();
  // Must be declared before the database, so that flushes made while it opens or closes are seen.
  // The callback runs under the mutex of the replaced fdatasync, so it must not flush anything
  // itself.
  const Flushes flushes{[this](int descriptor) {
    const fs::path file = fs::read_symlink(fmt::format("/proc/self/fd/{}", descriptor));
    if (file.parent_path() == live) {
      fs::create_directories(flushed);
      // `fs::copy_file` fails when another thread shortens the file meanwhile.
      std::ofstream(flushed / file.filename()) << qv_sdk::read_file(file);
      if (std::this_thread::get_id() == loop_thread) {
        ++waits_of_loop;
      }
    }
    return true;
  }};

  loop::EventLoop loop;
  Database db = open_database(live / "core.db");
  qv_sdk::ScaledClock clock{0.001};  // a minute takes 60 ms
  Flusher flusher{db, loop.executor(), loop.pool(), clock, /*long_log=*/100};
};

TEST_F(FlusherTest, PowerCutWithoutBlockingLoop) {
  db.execute("CREATE TABLE t (n INTEGER, filling BLOB)");
  flusher.start();
  // Creating the table and starting may flush on this thread; only the time inside the loop
  // counts.
  waits_of_loop = 0;
  loop.run([&]() -> awaitable<void> {
    db.execute("INSERT INTO t VALUES (1, NULL)");
    // The row is committed but its log is not flushed, so the mix with the flushed log lacks it.
    EXPECT_EQ(left_by_power_cut(), 0);
    co_await flusher.until_flushed();
    EXPECT_EQ(left_by_power_cut(), 1);

    const std::string long_log = head_of_log();
    db.execute("INSERT INTO t VALUES (2, zeroblob(1000000))");
    // Sleeping gives the loop back to the flusher; the bound ends the test if no new log comes.
    for (int i = 0; i < 10'000 && head_of_log() == long_log; ++i) {
      co_await loop::sleep(std::chrono::milliseconds(1));
    }
    EXPECT_NE(head_of_log(), long_log);
    db.execute("INSERT INTO t VALUES (3, NULL)");
    // Row 2 must survive the change of logs, while row 3 sits unflushed in the new one.
    EXPECT_EQ(left_by_power_cut(), 2);
    co_await flusher.close();
    EXPECT_EQ(left_by_power_cut(), 3);
  }());
  EXPECT_EQ(waits_of_loop, 0);
}

TEST_F(FlusherTest, NewLogDuringConstantWrites) {
  db.execute("CREATE TABLE t (filling BLOB)");
  flusher.start();
  loop.run([&]() -> awaitable<void> {
    const std::string long_log = head_of_log();
    // Each round writes about 10 kB without a pause for the flusher, so it must find its moment
    // between writes.
    for (int i = 0; i < 10'000 && head_of_log() == long_log; ++i) {
      db.execute("INSERT INTO t VALUES (zeroblob(10000))");
      co_await loop::sleep(std::chrono::milliseconds(1));
    }
    EXPECT_NE(head_of_log(), long_log);
    EXPECT_LT(fs::file_size(live / "core.db-wal"), 1'000'000);
    co_await flusher.close();
  }());
}

}  // namespace
}  // namespace qv_core::storage
