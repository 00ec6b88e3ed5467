// What the wrapper costs: the two heaviest uses of a project's database, each beside the same statement written
// straight against SQLite's C API.

#include "qv_core/storage/database.hpp"

#include <benchmark/benchmark.h>
#include <fmt/core.h>
#include <sqlite3.h>

#include "bench/measuring.hpp"
#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "tests/temporary_folder.hpp"

namespace {

using namespace qv_core::storage;

// Both classes run this text and SEARCH, so a difference in their times comes from how they call
// SQLite and not from the SQL. The eight values are bound in this order.
constexpr const char* INSERT =
    "INSERT INTO item (key, plugin_id, url, name_hint, seq, state, created_at, updated_at) "
    "VALUES (?, ?, ?, ?, ?, ?, ?, ?)";
// SQLite has no qv_fold of its own, so a connection must register it before this can be prepared.
// The pattern begins with a wildcard, so no index helps and every name is folded.
constexpr const char* SEARCH = "SELECT key, name_hint, seq FROM item WHERE qv_fold(name_hint) LIKE ?";
constexpr const char* NOW = "2026-03-01T10:00:00.000+00:00";
// In lower case, because it meets folded names and SQLite's own LIKE ignores case only for ASCII
// letters. Of 100,000 names it finds numbers 1, 10 to 19, 100 to 199 and so on, 11,111 together.
constexpr const char* PATTERN = "%фото 1%";  // a ninth of the names

struct Item {
  std::string key;
  std::string url;
  std::string name;
};

std::vector<Item> items(int count) {
  std::vector<Item> made;
  made.reserve(static_cast<std::size_t>(count));
  for (int i = 0; i < count; ++i) {
    made.push_back({fmt::format("gallery:{}", i), fmt::format("https://pictures.example/full/{}.jpg", i),
                    fmt::format("Summer Фото {}.jpg", i)});
  }
  return made;
}

class WrapperDatabase {
 public:
  explicit WrapperDatabase(const std::filesystem::path& project) : db_(open_project_db(project)) {}

  void insert(const std::vector<Item>& items) {
    // One transaction for the whole batch, as in PlainSqlite, so that both pay for a single
    // commit.
    db_.transaction([&] {
      for (int seq = 0; const Item& item : items) {
        db_.execute(INSERT, item.key, "gallery", item.url, item.name, ++seq, ItemState::PENDING, NOW, NOW);
      }
    });
  }

  std::int64_t search() {
    std::int64_t sum = 0;
    for (const Row& row : db_.query(SEARCH, PATTERN)) {
      // Lengths are in bytes, as sqlite3_column_bytes counts them. Item 1 adds 9 for "gallery:1",
      // 21 for its name, whose four Cyrillic letters take two bytes each, and 2 for its seq.
      sum += std::ssize(row.get<std::string_view>("key")) + std::ssize(row.get<std::string_view>("name_hint")) +
             row.get<std::int64_t>("seq");
    }
    return sum;
  }

 private:
  Database db_;
};

class PlainSqlite {
 public:
  explicit PlainSqlite(const std::filesystem::path& project) {
    // Called for what it leaves behind: the flags below do not let SQLite create a file, and the
    // statements can only be prepared once the table exists.
    open_project_db(project);
    sqlite3_open_v2((project / PROJECT_DB_NAME).c_str(), &db_, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
    sqlite3_exec(db_, "PRAGMA foreign_keys = ON", nullptr, nullptr, nullptr);
    // Must come before SEARCH is prepared, which fails while the function is unknown.
    sqlite3_create_function(db_, "qv_fold", 1, SQLITE_UTF8 | SQLITE_DETERMINISTIC, nullptr, fold, nullptr, nullptr);
    sqlite3_prepare_v2(db_, INSERT, -1, &insert_, nullptr);
    sqlite3_prepare_v2(db_, SEARCH, -1, &search_, nullptr);
  }
  ~PlainSqlite() {
    // Statements go before their connection, because sqlite3_close refuses to close one that still
    // has any.
    sqlite3_finalize(insert_);
    sqlite3_finalize(search_);
    sqlite3_close(db_);
  }
  PlainSqlite(const PlainSqlite&) = delete;
  PlainSqlite& operator=(const PlainSqlite&) = delete;

  void insert(const std::vector<Item>& items) {
    sqlite3_exec(db_, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr);
    for (int seq = 0; const Item& item : items) {
      bind(insert_, 1, item.key);
      bind(insert_, 2, "gallery");
      bind(insert_, 3, item.url);
      bind(insert_, 4, item.name);
      sqlite3_bind_int(insert_, 5, ++seq);
      bind(insert_, 6, "pending");
      bind(insert_, 7, NOW);
      bind(insert_, 8, NOW);
      sqlite3_step(insert_);
      // A statement that has been stepped must be reset before new values can be bound to it.
      sqlite3_reset(insert_);
    }
    sqlite3_exec(db_, "COMMIT", nullptr, nullptr, nullptr);
  }

  std::int64_t search() {
    std::int64_t sum = 0;
    bind(search_, 1, PATTERN);
    while (sqlite3_step(search_) == SQLITE_ROW) {
      for (const int column : {0, 1}) {
        // The text is asked for before its length, so that the length is that of the UTF-8 form.
        benchmark::DoNotOptimize(sqlite3_column_text(search_, column));
        sum += sqlite3_column_bytes(search_, column);
      }
      sum += sqlite3_column_int64(search_, 2);
    }
    sqlite3_reset(search_);
    return sum;
  }

 private:
  // SQLITE_STATIC spares a copy, so the text must stay alive and unchanged until the statement has
  // run. The batch and the constants do.
  static void bind(sqlite3_stmt* statement, int index, std::string_view text) {
    sqlite3_bind_text(statement, index, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
  }

  static void fold(sqlite3_context* call, int /*count*/, sqlite3_value** arguments) {
    const std::string folded = qv_sdk::text::casefold(reinterpret_cast<const char*>(sqlite3_value_text(*arguments)));
    // SQLITE_TRANSIENT makes SQLite copy the result, since `folded` is gone when this returns.
    sqlite3_result_text(call, folded.data(), static_cast<int>(folded.size()), SQLITE_TRANSIENT);
  }

  sqlite3* db_ = nullptr;
  sqlite3_stmt* insert_ = nullptr;
  sqlite3_stmt* search_ = nullptr;
};

template <class Db>
void insert_10000_items(benchmark::State& state) {
  const std::vector<Item> batch = items(10'000);
  for (auto _ : state) {
    const TemporaryFolder project;
    Db db(project.path());
    // Only the insertion is timed. Each iteration needs an empty database, and making and opening
    // that would hide the difference.
    const auto start_time = std::chrono::steady_clock::now();
    db.insert(batch);
    state.SetIterationTime(seconds_since(start_time));
  }
}

template <class Db>
void search_100000_names(benchmark::State& state) {
  const TemporaryFolder project;
  Db db(project.path());
  db.insert(items(100'000));
  for (auto _ : state) {
    // Using the sum also keeps the reading of the rows from being optimized away.
    state.counters["checksum"] = static_cast<double>(db.search());  // both ways must show the same
  }
}

BENCHMARK(insert_10000_items<WrapperDatabase>)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(insert_10000_items<PlainSqlite>)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(search_100000_names<WrapperDatabase>)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(search_100000_names<PlainSqlite>)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
