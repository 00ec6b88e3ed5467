/*
 * Checks that migrations apply once, in order and completely, even with failures, a second
 * connection or a killed process. Small steps on a scratch table cover the rules of migrate() and
 * open_database(), and the real core and project steps are then killed one by one. Kills happen in
 * the child process of a death test, so the parent can open what was left on the disk. Steps are
 * plain function pointers, which is why those that need outside state reach it through static
 * variables.
 */
#include "qv_core/storage/migrations.hpp"

#include <gtest/gtest.h>

#include <csignal>
#include <future>
#include <map>

#include "qv_core/storage/connection.hpp"
#include "qv_core/storage/core_db.hpp"
#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/support/files.hpp"
#include "tests/qv_core/storage/storage.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/temporary_folder.hpp"

namespace {

using namespace qv_core::storage;
using namespace std::literals;
namespace fs = std::filesystem;

constexpr Migration TABLE{1, "a table", [](Database& db) { db.execute("CREATE TABLE t (n)"); }};
// Not repeatable without a trace: a second run would leave two rows.
constexpr Migration ROW{2, "a row", [](Database& db) { db.execute("INSERT INTO t VALUES (1)"); }};
constexpr std::array BOTH{TABLE, ROW};

struct Migrations : testing::Test {
  TemporaryFolder folder;
  fs::path file = folder.path() / CORE_DB_NAME;

  /// Returns the content of all files but SQLite's shared memory, which isn't part of a database.
  std::map<fs::path, std::string> files() const {
    std::map<fs::path, std::string> found;
    for (const fs::path& path : fs::directory_iterator(folder.path())) {
      if (path.extension() != ".db-shm") {
        found[path] = qv_sdk::read_file(path);
      }
    }
    return found;
  }
};

TEST_F(Migrations, StepsRunOnce) {
  LogCapture logged;
  // The returned database is closed at the end of this statement, so the next open starts from the
  // file.
  open_database(file, std::span(BOTH).first(1));
  EXPECT_EQ(logged.take(), "applying migration 1: a table\n");
  Database db = open_database(file, BOTH);
  EXPECT_EQ(logged.take(), "applying migration 2: a row\n");
  EXPECT_EQ(migrate(db, BOTH), 2);
  EXPECT_EQ(logged.take(), "");
  EXPECT_EQ(table(db, "SELECT n, journal_mode FROM t, pragma_journal_mode"), "1 'wal'\n");
}

TEST_F(Migrations, FailedStepIsRolledBack) {
  // Each fault is placed after TABLE, so number 2 is expected: 1 repeats a step and 3 skips one.
  constexpr std::pair<Migration, std::string_view> CASES[] = {
      {{1, "again", ROW.apply}, "migrations must be numbered 1..n without gaps; expected 2, found 1"},
      {{3, "a gap", ROW.apply}, "migrations must be numbered 1..n without gaps; expected 2, found 3"},
      {{2, "half", [](Database& db) { apply_statements(db, {"INSERT INTO t VALUES (1)", "DROP TABLE u"}); }},
       "migration 2 (half) failed: no such table: u"},
      {{2, "hasty", [](Database& db) { db.execute("COMMIT"); }},
       "migration 2 (hasty) ended its own transaction — executescript() commits; pass separate statements instead"},
  };
  Database db = open_database(file, std::array{TABLE});
  for (const auto& fault : CASES) {
    EXPECT_EQ(refusal<MigrationError>([&] { migrate(db, std::array{TABLE, fault.first}); }), fault.second);
    // The step called half had inserted its row before it failed, so a count of 0 shows that the
    // rollback took the row along with the version.
    EXPECT_EQ(table(db, "SELECT user_version, (SELECT COUNT(*) FROM t) FROM pragma_user_version"), "1 0\n");
  }
}

TEST_F(Migrations, ConcurrentStepIsNotRepeated) {
  static std::promise<void> begun;
  constexpr Migration SLOW_ROW{2, "a row", [](Database& db) {
                                 ROW.apply(db);
                                 begun.set_value();
                                 // Keeps the transaction open after the signal, so that the second
                                 // connection arrives while step 2 is unfinished. It must look at
                                 // the version again once it has the lock, or it would add the row
                                 // twice.
                                 std::this_thread::sleep_for(100ms);
                               }};
  auto first = std::async(std::launch::async, [&] { open_database(file, std::array{TABLE, SLOW_ROW}); });
  begun.get_future().wait();
  Database second = open_database(file, BOTH);
  first.get();
  EXPECT_EQ(table(second, "SELECT n FROM t"), "1\n");
}

TEST_F(Migrations, StepSeesColumnsOfOtherConnection) {
  constexpr Migration COLUMN{2, "a column", [](Database& db) { db.execute("ALTER TABLE t ADD COLUMN old"); }};
  constexpr Migration NAME{3, "its name", [](Database& db) { db.execute("ALTER TABLE t RENAME COLUMN old TO new"); }};
  Database late = open_database(file, std::array{TABLE});
  // Makes this connection load the schema while t has one column.
  late.value<std::int64_t>("SELECT COUNT(*) FROM t");
  open_database(file, std::array{TABLE, COLUMN});
  // The file is already at version 2, so only step 3 runs. It renames a column that this
  // connection has not seen yet.
  migrate(late, std::array{TABLE, COLUMN, NAME});
  EXPECT_EQ(late.value<std::int64_t>("SELECT COUNT(new) FROM t"), 0);
}

TEST_F(Migrations, NewerDatabaseStaysUnchanged) {
  const auto expect_untouched = [&] {
    const auto before = files();
    EXPECT_EQ(refusal<MigrationError>([&] { open_core_db(folder.path()); }),
              "database schema is version 20, this build only knows 19 — it was written by a newer version of the "
              "application");
    EXPECT_TRUE(files() == before);
  };
  const auto write_newer = [&] {
    // Opened directly, because open_database() would bring in the version check that is under
    // test.
    Database db(file);
    apply_statements(db, {"PRAGMA journal_mode = WAL", "PRAGMA user_version = 20"});
    return db;
  };

  write_newer().execute("PRAGMA journal_mode = DELETE");
  expect_untouched();

  // Closing the last connection removes the log, so this case is a database in WAL mode without
  // one.
  write_newer();
  expect_untouched();

  // The temporary database lives until the whole expression ends, so it is still open when the
  // signal comes, and its log stays behind.
  EXPECT_EXIT((write_newer(), std::raise(SIGKILL)), testing::KilledBySignal(SIGKILL), "");
  // Without a filled log this case would only repeat the one before.
  ASSERT_GT(fs::file_size(file.string() + "-wal"), 0);
  expect_untouched();
}

TEST_F(Migrations, KillDuringEachStep) {
  constexpr std::string_view SCHEMA = "SELECT sql FROM sqlite_schema ORDER BY name";
  for (const auto steps : {core_db::MIGRATIONS, project_db::MIGRATIONS}) {
    const TemporaryFolder fresh;
    const fs::path killed = fresh.path() / "killed.db";
    for (const Migration& step : steps) {
      static const Migration* fatal = nullptr;
      fatal = &step;
      // Versions count from 1, so the range includes the step itself. In round 3 the file is still
      // at version 1: step 2, killed in the round before, now runs in full, and step 3 is killed.
      std::vector until_death(steps.begin(), steps.begin() + step.version);
      until_death.back().apply = [](Database& db) {
        db.execute("PRAGMA cache_size = 1");  // so that the unfinished step reaches the disk
        fatal->apply(db);
        std::raise(SIGKILL);
      };
      EXPECT_EXIT(open_database(killed, until_death), testing::KilledBySignal(SIGKILL), "");
    }
    // The last step was killed too, so this open has to complete it.
    Database revived = open_database(killed, steps);
    Database undisturbed = open_database(fresh.path() / "undisturbed.db", steps);
    EXPECT_EQ(current_version(revived), std::ssize(steps));
    EXPECT_EQ(table(revived, SCHEMA), table(undisturbed, SCHEMA));
    EXPECT_EQ(table(revived, "PRAGMA integrity_check"), "'ok'\n");
  }
}

TEST_F(Migrations, FilePermissions) {
  const fs::path project = folder.path() / "projects" / "one";
  EXPECT_THROW(open_database(project / PROJECT_DB_NAME, {}, {.create_parents = false}), fs::filesystem_error);
  EXPECT_TRUE(fs::is_empty(folder.path()));

  // Must stay open during the checks, since SQLite deletes the log and the shared memory with the
  // last connection.
  const Database db = open_project_db(project);
  for (const fs::path& made : {project.parent_path(), project}) {
    EXPECT_EQ(fs::status(made).permissions(), fs::perms::owner_all) << made;
  }
  for (const char* name : {"project.db", "project.db-wal", "project.db-shm"}) {
    EXPECT_EQ(fs::status(project / name).permissions(), fs::perms::owner_read | fs::perms::owner_write) << name;
  }
}

}  // namespace
