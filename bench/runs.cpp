// What a run costs. First, one whose plug-in does nothing; `worker_start.cpp` has the plain interpreter to compare
// with. Then a hundred thousand files that are announced and land, in a new project and in one that holds a million in
// the end, compared with the same statements in SQLite alone. That commits each frame; the core commits at once
// whatever has come since its last commit. Last, a hundred thousand pictures, which want thumbnails, compared with as
// many other files.

#include <benchmark/benchmark.h>
#include <fmt/core.h>
#include <sqlite3.h>

#include <fstream>

#include "bench/items.hpp"
#include "bench/other_client.hpp"
#include "bench/test_project.hpp"
#include "qv_sdk/support/files.hpp"
#include "tests/build_paths.hpp"

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::int64_t ITEMS = 100'000;
constexpr std::int64_t RECORDS_IN_A_FRAME = 100;

void a_run_that_does_nothing(benchmark::State& state) {
  TestProject project("  pass");
  project.run();  // makes the project's folder and its database
  for (auto _ : state) {
    state.SetIterationTime(project.run());
  }
}

/// Lands files in a project that has `present` items already.
void run_with_files(benchmark::State& state, std::int64_t present, const std::string& extension,
                    const std::string& content) {
  TestProject project(fmt::format(R"(
  for n in range({0}, {0} + {1}):
   key = f"https://www.site.example/albums/{{n:08}}.{2}"
   name = f"{{n // 1000}}/{{n:08}}.{2}"
   ctx.emit(Item(key=key, url=key, relative_path=name))
   ctx.emit(Item(key=key, url=key, path=name)))",
                                  present, ITEMS, extension));
  write_items(project.project_dir(), present);
  for (std::int64_t n = present; n < present + ITEMS; ++n) {
    const auto file = (project.destination() / name_of(n)).replace_extension(extension);
    create_directories(file.parent_path());
    std::ofstream(file) << content;
  }

  OtherClient other(project.client());
  for (auto _ : state) {
    state.SetIterationTime(project.run());
  }
  state.counters["longest_wait_of_another_ms"] = other.longest_wait_ms();
  state.counters["memory_mb"] = project.memory();
}

void items_through_a_run(benchmark::State& state) { run_with_files(state, state.range(0), "jpg", ""); }

void files_through_a_run(benchmark::State& state, const std::string& extension) {
  run_with_files(state, 0, extension, qv_sdk::read_file(TESTS_DIR + std::string("/pictures/photo.webp")));
}

/// A statement of SQLite's C API. A call binds the values in order, and runs the statement to its end.
class PlainStatement {
 public:
  PlainStatement(sqlite3* db, const char* sql) { sqlite3_prepare_v2(db, sql, -1, &statement_, nullptr); }
  PlainStatement(const PlainStatement&) = delete;
  PlainStatement& operator=(const PlainStatement&) = delete;
  ~PlainStatement() { sqlite3_finalize(statement_); }

  void operator()(const auto&... values) {
    int index = 0;
    (sqlite3_bind_text(statement_, ++index, std::string_view(values).data(),
                       static_cast<int>(std::string_view(values).size()), SQLITE_STATIC),
     ...);
    while (sqlite3_step(statement_) == SQLITE_ROW) {
    }
    sqlite3_reset(statement_);
  }

 private:
  sqlite3_stmt* statement_ = nullptr;
};

void the_same_in_sqlite(benchmark::State& state) {
  const std::int64_t present = state.range(0);
  constexpr const char* NOW = "2026-03-01T10:00:00.000+00:00";
  for (auto _ : state) {
    const TemporaryFolder folder;
    write_items(folder.path(), present);
    sqlite3* db = nullptr;
    sqlite3_open_v2((folder.path() / qv_core::storage::PROJECT_DB_NAME).c_str(), &db,
                    SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
    sqlite3_exec(db, "PRAGMA foreign_keys = ON", nullptr, nullptr, nullptr);
    {
      PlainStatement begin(db, "BEGIN IMMEDIATE");
      PlainStatement commit(db, "COMMIT");
      PlainStatement find(db, "SELECT plugin_id, state, outside, category FROM item WHERE key = ?");
      const std::string description =
          "url, transport, name_hint, size_hint, mime_hint, group_id, position, source_ref, source_page, description, "
          "published_at, outside";
      PlainStatement announce(
          db, ("INSERT INTO item (key, part_path, created_at, updated_at, plugin_id, state, category, " + description +
               ", seq) VALUES (?, ?, ?, ?, 'site', 'active', 'picture', ?, NULL, NULL, NULL, NULL, NULL, "
               "NULL, NULL, NULL, NULL, NULL, 0, (SELECT COALESCE(MAX(seq), 0) + 1 FROM item))")
                  .c_str());
      PlainStatement land(
          db, ("UPDATE item SET state = 'done', path = ?, size = 1, category = 'picture', part_path = NULL, "
               "updated_at = ?, (" +
               description +
               ") = (?, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, 0), landed_seq = "
               "COALESCE(landed_seq, (SELECT COALESCE(MAX(landed_seq), 0) + 1 FROM item)) WHERE key = ? "
               "RETURNING landed_seq")
                  .c_str());
      const Clock::time_point start_time = Clock::now();
      for (std::int64_t n = present; n < present + ITEMS; ++n) {
        const std::string key = key_of(n);
        const std::string name = name_of(n);
        const std::string part = name + ".part";
        if (n % (RECORDS_IN_A_FRAME / 2) == 0) {
          begin();
        }
        find(key);
        announce(key, part, NOW, NOW, key);
        find(key);
        land(name, NOW, key, key);
        if ((n + 1) % (RECORDS_IN_A_FRAME / 2) == 0) {
          commit();
        }
      }
      state.SetIterationTime(seconds_since(start_time));
    }
    sqlite3_close(db);
  }
}

BENCHMARK(a_run_that_does_nothing)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(items_through_a_run)->Arg(0)->Arg(900'000)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(files_through_a_run, pictures, "webp")->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(files_through_a_run, others, "data")->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(the_same_in_sqlite)->Arg(0)->Arg(900'000)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
