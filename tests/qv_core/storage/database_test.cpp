/*
 * Runs Database against real SQLite files in a temporary folder, because locks, logs and changes
 * by a second connection need a file that can be shared. The fixture opens one database with a
 * single table, and each test then sends SQL through it and compares the rows or the refusal text
 * with literals. Tests of locking open the same file again on another thread and use a short
 * timeout as proof that it waits. The last test works on a project folder and changes its state
 * step by step, so its lines depend on their order.
 */
#include "qv_core/storage/database.hpp"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <future>
#include <numeric>

#include "qv_core/storage/connection.hpp"
#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/loop/awaitable.hpp"
#include "tests/qv_core/storage/storage.hpp"
#include "tests/temporary_folder.hpp"

namespace {

using namespace qv_core::storage;
using namespace std::literals;

template <class Result>
concept CanEndATransaction = requires(Database db, Result (*work)()) { db.transaction(work); };
// A coroutine hands back its awaitable before its body has finished, so a commit on return would
// come too early; such work is refused at compile time.
static_assert(CanEndATransaction<void> && CanEndATransaction<int> && !CanEndATransaction<qv_sdk::awaitable<void>>);

struct DatabaseTest : testing::Test {
  TemporaryFolder folder;
  // Declared after the folder, so it is destroyed first and the file is closed before the folder
  // goes.
  Database db = open_database(folder.path() / "test.db");

  DatabaseTest() { db.execute("CREATE TABLE t (n INTEGER UNIQUE)"); }

  template <class T>
  void expect_back(const T& value) {
    // A bare parameter has no column affinity, so SQLite converts nothing on the way and the value
    // must come back as it was bound.
    EXPECT_EQ(db.value<T>("SELECT ?", value), value);
  }
};

TEST_F(DatabaseTest, BindAndReadValues) {
  expect_back(std::numeric_limits<std::int64_t>::min());
  expect_back(0.1);
  expect_back(true);
  // The suffix keeps the full length, with the zero byte inside, and the space ends the hex
  // escape.
  expect_back("a\0\xff ж"s);
  expect_back(ItemState::DISCARDED);
  expect_back(Blob{"\0\xff"s});
  expect_back(std::optional("there"s));
  expect_back(std::optional<double>());
  // A default string_view has a null data pointer, which SQLite's own binding would turn into
  // NULL. Here it must arrive as empty text, and the empty blob as a blob.
  EXPECT_EQ(db.value<std::string>("SELECT typeof(?) || typeof(?)", std::string_view(), Blob()), "textblob");
  EXPECT_EQ(db.value<std::optional<std::int64_t>>("SELECT n FROM t"), std::nullopt);
}

TEST_F(DatabaseTest, ErrorMessages) {
  // No case may leave a row behind. The second one inserts 1 before its duplicate fails, and
  // SQLite then undoes the whole statement; the third is refused before its first half runs.
  const std::pair<std::function<void()>, const char*> cases[] = {
      {[&] { db.execute("SELECT * FROM nowhere"); }, "no such table: nowhere"},
      {[&] { db.execute("INSERT INTO t VALUES (1), (1)"); }, "UNIQUE constraint failed: t.n"},
      {[&] { db.execute("INSERT INTO t VALUES (1); SELECT 2"); }, "exactly one statement can be executed at a time"},
      {[&] { db.execute("INSERT INTO t VALUES (?)"); }, "the statement takes 1 parameters, and got 0"},
      {[&] { db.execute("INSERT INTO t VALUES (?)", 1, 2); }, "column index out of range"},
      {[&] { db.value<std::int64_t>("SELECT NULL AS size"); }, "column 'size' does not hold an integer"},
      {[&] { db.value<std::int64_t>("SELECT n FROM t"); }, "the statement gave no row"},
      {[&] { db.value<ItemState>("SELECT 'lost' AS s"); }, "column 's' does not hold a word that this build knows"},
      {[&] { (*db.query("SELECT 1 AS a").begin()).get<bool>("b"); }, "the row has no column 'b'"},
      {[&] { std::async(std::launch::async, [&] { db.execute("INSERT INTO t VALUES (1)"); }).get(); },
       "a database is used only on the thread that opened it, or has taken it over"},
  };
  for (const auto& [mistake, message] : cases) {
    EXPECT_EQ(refusal<DatabaseError>(mistake), message);
  }
  EXPECT_EQ(table(db, "SELECT n FROM t"), "");
}

TEST_F(DatabaseTest, NestedQueries) {
  db.execute("INSERT INTO t VALUES (1), (2)");
  constexpr std::string_view SQL = "SELECT n, ? AS word FROM t";
  std::string seen;
  // Before C++23 the temporary string dies before the loop body runs, so the query must hold the
  // text itself for as long as rows are read.
  for (const Row& outer : db.query(SQL, std::string(100, 'x'))) {
    for (int i = 0; i < 300; ++i) {  // more statements than are kept
      db.execute(fmt::format("SELECT {}", i));
    }
    // The same SQL is still being stepped by the outer loop. Sharing its statement would restart
    // that loop; with separate ones, outer row 1 meets inner rows 1 and 2, then outer row 2 does.
    for (const Row& inner : db.query(SQL, "inner")) {
      seen += fmt::format("{}{} ", outer.get<std::int64_t>("n"), inner.get<std::int64_t>(0));
    }
    EXPECT_EQ(outer.get<std::string>("word"), std::string(100, 'x'));
  }
  EXPECT_EQ(seen, "11 12 21 22 ");
}

TEST_F(DatabaseTest, CachedStatementSeesNewColumns) {
  db.execute("INSERT INTO t VALUES (1), (2)");
  (void)db.query("SELECT * FROM t").begin();  // left at its first row

  open_database(folder.path() / "test.db").execute("ALTER TABLE t ADD COLUMN more DEFAULT 7");
  // A query that was left halfway must not keep its old snapshot: SQLite refuses to write from one
  // after another connection has changed the file.
  EXPECT_EQ(db.execute("DELETE FROM t WHERE n = 2"), 1);
  EXPECT_EQ(table(db, "SELECT * FROM t"), "1 7\n");
}

TEST_F(DatabaseTest, TransactionRollback) {
  EXPECT_EQ(db.transaction([&] { return db.execute("INSERT INTO t VALUES (1), (2)"); }), 2);

  const auto give_up = [&] {
    db.execute("DELETE FROM t");
    throw std::logic_error("changed my mind");
  };
  EXPECT_EQ(refusal<std::logic_error>([&] { db.transaction(give_up); }), "changed my mind");

  // The deferred check lets the insert of 3, which has no parent in t, succeed, so that the
  // failure comes from the commit.
  db.execute("CREATE TABLE child (n REFERENCES t(n) DEFERRABLE INITIALLY DEFERRED)");
  const auto fail_at_commit = [&] { db.execute("INSERT INTO child VALUES (3)"); };
  EXPECT_EQ(refusal<DatabaseError>([&] { db.transaction(fail_at_commit); }), "FOREIGN KEY constraint failed");
  // Without an explicit transaction the commit happens when the statement ends, after its row was
  // delivered. The error shows only if the statement is stepped past that row.
  EXPECT_EQ(refusal<DatabaseError>([&] { db.value<std::int64_t>("INSERT INTO child VALUES (3) RETURNING n"); }),
            "FOREIGN KEY constraint failed");

  // SQLite leaves the transaction open when a deferred constraint fails at commit, so a rollback
  // must have followed.
  EXPECT_FALSE(db.in_transaction());
  EXPECT_EQ(table(db, "SELECT n FROM t UNION ALL SELECT n FROM child"), "1\n2\n");
}

TEST_F(DatabaseTest, TransactionLocksFromItsStart) {
  // Lives outside the transaction because a future from std::async waits in its destructor;
  // inside, it would wait for a lock that its own scope holds.
  std::future<void> other;
  db.transaction([&] {
    const auto count = db.value<std::int64_t>("SELECT COUNT(*) FROM t");
    other = std::async(std::launch::async,
                       [&] { open_database(folder.path() / "test.db").execute("INSERT INTO t VALUES (9)"); });
    // Only a read has happened so far, and still the other writer is kept out. So the count of 0
    // stays true until it is inserted, and 9 comes second.
    EXPECT_EQ(other.wait_for(100ms), std::future_status::timeout);
    db.execute("INSERT INTO t VALUES (?)", count);
  });
  other.get();
  EXPECT_EQ(table(db, "SELECT n FROM t ORDER BY rowid"), "0\n9\n");
}

TEST_F(DatabaseTest, OpenWaitsForLock) {
  const auto file = folder.path() / "new.db";
  Database first(file);
  // In rollback-journal mode a commit needs the file free of readers, so this side may have to
  // wait for the opening one too.
  first.execute("PRAGMA busy_timeout = 5000");
  std::future<std::string> second;
  first.transaction([&] {
    second =
        std::async(std::launch::async, [&] { return open_database(file).value<std::string>("PRAGMA journal_mode"); });
    EXPECT_EQ(second.wait_for(200ms), std::future_status::timeout);
  });
  EXPECT_EQ(second.get(), "wal");
}

TEST_F(DatabaseTest, ParameterLimitAndPortions) {
  std::vector<int> numbers(MAX_PARAMETERS + 1);
  std::iota(numbers.begin(), numbers.end(), 0);
  const auto remove = [&](const auto& list) {
    // The first parameter spares the number 1, so a portion must leave room for one parameter
    // besides its own numbers. Of the six rows, 1 is spared and -1 is not in the list.
    return db.execute(fmt::format("DELETE FROM t WHERE n != ? AND n IN ({})", placeholders(list.size())), 1, list);
  };
  db.execute("INSERT INTO t VALUES (-1), (0), (1), (499), (500), (?)", numbers.back());

  EXPECT_EQ(refusal<DatabaseError>([&] { remove(numbers); }), "too many SQL variables");
  std::ranges::for_each(portions(numbers), remove);
  EXPECT_EQ(table(db, "SELECT n FROM t"), "-1\n1\n");
}

TEST_F(DatabaseTest, CaseFolding) {
  EXPECT_EQ(table(db, "SELECT qv_fold('Загрузки') LIKE '%загр%', qv_fold('Straße'), qv_fold(''), qv_fold(NULL)"),
            "1 'strasse' '' None\n");
  // SQLite accepts only deterministic functions in an index.
  EXPECT_NO_THROW(db.execute("CREATE INDEX folded ON t(qv_fold(n))"));
}

TEST(ProjectDatabase, TryReadOnlyWhileIdle) {
  const TemporaryFolder home;
  const std::filesystem::path project = home.path() / "project";
  const auto write = [&](const std::string& sql) { open_project_db(project).execute(sql); };
  // The callback runs after the count and before the result is returned, which lets a test write
  // in the middle of a read.
  const auto try_read = [&](const std::function<void()>& meanwhile = [] {}) {
    return try_read_project_db(project, [&](Database& db) {
      const auto found = db.value<std::int64_t>("SELECT COUNT(*) FROM journal");
      meanwhile();
      return found;
    });
  };
  const auto let_time_pass = [&] {
    // Backdates the file by a minute, since a file that was written just now is not read.
    std::filesystem::last_write_time(project / PROJECT_DB_NAME, std::filesystem::file_time_type::clock::now() - 1min);
  };
  constexpr auto LINE = "INSERT INTO journal (at, category, key, params) VALUES ('', '', '', '{}')";
  write(LINE);
  EXPECT_EQ(try_read(), std::nullopt);
  let_time_pass();
  EXPECT_EQ(try_read(), 1);
  // The count was obtained, but is discarded because the database changed during the read.
  EXPECT_EQ(try_read([&] { write(LINE); }), std::nullopt);
  let_time_pass();
  {
    Database other = open_project_db(project);
    other.execute(LINE);
    // While the other connection is open its row can stay in the log, so the old time of the main
    // file is not enough to call it idle.
    EXPECT_EQ(try_read(), std::nullopt);
  }
  // One step behind the current schema: a read-only attempt gives up instead of migrating.
  write("PRAGMA user_version = 14");
  let_time_pass();
  EXPECT_EQ(try_read(), std::nullopt);
  EXPECT_EQ(try_read_project_db(home.path() / "missing", [](Database&) { return 0; }), std::nullopt);
}

}  // namespace
