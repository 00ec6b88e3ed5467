// What it costs to look through a project of a hundred thousand files: a page in each order, and one of a search,
// compared with the same statements in SQLite alone, also while a run lands more files there. And what a large file
// costs, compared with nginx.

#include <benchmark/benchmark.h>
#include <fmt/core.h>

#include "bench/nginx.hpp"
#include "bench/other_client.hpp"
#include "bench/test_project.hpp"
#include "qv_core/storage/project_db.hpp"

namespace {

using qv_core::storage::Database;

constexpr std::int64_t ITEMS = 100'000;
constexpr std::int64_t GIGABYTE = 1'000'000'000;
constexpr int ROUNDS = 7;

// Since 7919 shares no factor with ITEMS, r takes each value from 0 to 99,999 once, but in a
// scattered order: n = 1 gives 7919, and n = 13 gives 2947. Sorting by a column made from r is
// therefore real work. Every third width, fifth duration and seventh date is NULL, so that NULLS
// LAST has something to do.
void write_items(Database& db) {
  db.execute(
      R"(INSERT INTO item (key, plugin_id, state, created_at, updated_at, url, path, size, category, width, height,
                                  duration, published_at, seq, landed_seq)
      WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < ?1),
                     item(n, r) AS (SELECT n, n * 7919 % ?1 FROM number)
      SELECT printf('https://www.site.example/albums/%06d', n), 'site', 'done', printf('2026-01-01T%06d', r),
             '2026-01-01T00:00:00.000+00:00', printf('https://www.site.example/albums/%06d', n),
             printf('Альбом %d/Фото %06d.jpg', n / 1000, r), r * 37, 'picture', iif(r % 3, r, NULL), 1000,
             iif(r % 5, r, NULL), iif(r % 7, printf('2020-%06d', r), NULL), n, n
      FROM item)",
      ITEMS);
}

// One listing, written twice: `query` is what the core is asked, and `order` and `condition` are
// the SQL for the same rows. If one changes, the other must follow, or the ratio compares
// different work.
struct Case {
  const char* name;
  const char* query;
  std::string order;
  std::string condition{};
};

// The first of path, name_hint and key that is neither NULL nor empty. NULLIF turns an empty text
// into NULL, so that COALESCE passes over it.
const std::string NAME = "COALESCE(NULLIF(path, ''), NULLIF(name_hint, ''), key)";

// To sort by file name, rtrim strips every character but a slash from the end, which leaves the
// folder, and the outer replace removes that. "Альбом 0/Фото 007919.jpg" leaves "Альбом 0/" and
// then "Фото 007919.jpg". The search needs both words, in whatever order they stand.
const Case CASES[] = {
    {"arrival", "", "seq ASC, seq ASC"},
    {"name", "&order=name",
     fmt::format("replace({0}, rtrim({0}, replace({0}, '/', '')), '') COLLATE NOCASE ASC, seq ASC", NAME)},
    {"size", "&order=size&dir=desc", "size DESC NULLS LAST, seq DESC"},
    {"created", "&order=created", "created_at ASC, seq ASC"},
    {"state", "&order=state", "state ASC, seq ASC"},
    {"published", "&order=published", "published_at ASC NULLS LAST, seq ASC"},
    {"resolution", "&order=resolution", "width * height ASC NULLS LAST, seq ASC"},
    {"duration", "&order=duration", "duration ASC NULLS LAST, seq ASC"},
    {"search", "&search=%D1%84%D0%BE%D1%82%D0%BE+0001", "seq ASC, seq ASC",
     fmt::format("AND qv_fold({0}) LIKE '%фото%' AND qv_fold({0}) LIKE '%0001%'", NAME)},
};

// The best of the rounds is the one least disturbed by other programs. The work is run ROUNDS
// times, so it must bear repeating.
double milliseconds_of(const auto& work) {
  double best = 1e9;
  for (int round = 0; round < ROUNDS; ++round) {
    const auto start_time = std::chrono::steady_clock::now();
    work();
    best = std::min(best, seconds_since(start_time) * 1000);
  }
  return best;
}

double milliseconds_in_sqlite(Database& db, const Case& list) {
  // The condition is appended to a WHERE clause, so it is either empty or begins with AND.
  const std::string selection = "FROM item WHERE plugin_id = 'site' AND state = 'done' " + list.condition;
  const std::string page = fmt::format(
      "SELECT key, seq, landed_seq, state, path, size, name_hint, size_hint, mime_hint, url, source_page, description, "
      "group_id, position, seen_at, favorite, created_at, updated_at, category, width, height, duration, published_at "
      "{} ORDER BY {} LIMIT 200 OFFSET 0",
      selection, list.order);
  // A page, the number of all matches and the highest landed_seq. The texts that depend on the
  // case are mostly built before the clock starts.
  return milliseconds_of([&] {
    db.execute(page);
    db.execute("SELECT COUNT(*) " + selection);
    db.execute("SELECT COALESCE(MAX(landed_seq), 0) FROM item WHERE plugin_id = 'site'");
  });
}

/// Returns the beginning of a GET request to the project's API.
std::string target_of(const TestProject& project) {
  return "GET /api/projects/" + project.project_dir().filename().string();
}

double milliseconds_in_core(const TestProject& project, const Case& list) {
  // The client is made outside the timed work, so only its requests count.
  Client client = project.client();
  return milliseconds_of([&] { client.ask(fmt::format("{}/items?limit=200{}", target_of(project), list.query)); });
}

void pages_of_files(benchmark::State& state) {
  const TestProject project("  pass");
  Database db = qv_core::storage::open_project_db(project.project_dir());
  write_items(db);
  // Starts after the items are written, so that writing them does not count as a wait.
  OtherClient other(project.client());
  for (auto _ : state) {
    for (const Case& list : CASES) {
      const double alone = milliseconds_in_sqlite(db, list);
      const double page = milliseconds_in_core(project, list);
      state.counters[fmt::format("{}_ms", list.name)] = page;
      // A ratio: 6 ms in the core against 4 ms in SQLite alone gives 1.5.
      state.counters[fmt::format("{}_to_sqlite", list.name)] = page / alone;
    }
  }
  state.counters["longest_wait_of_another_ms"] = other.longest_wait_ms();
}

void pages_while_files_land(benchmark::State& state) {
  TestProject project(R"(
  for n in range(100000):
   ctx.emit(Item(key=f"new {n}", url="u", path=f"{n}.jpg")))");
  {
    // The scope closes this connection before the run begins.
    Database db = qv_core::storage::open_project_db(project.project_dir());
    write_items(db);
  }
  OtherClient other(project.client());
  for (auto _ : state) {
    // Leaving the loop's body stops and joins this thread, so it browses for as long as the run
    // takes. It looks at the stop request only between passes, and a pass is nine cases of seven
    // requests each.
    std::jthread person([&](const std::stop_token& stop) {
      while (!stop.stop_requested()) {
        for (const Case& list : CASES) {
          milliseconds_in_core(project, list);
        }
      }
    });
    project.run();
  }
  state.counters["longest_wait_of_another_ms"] = other.longest_wait_ms();
}

void a_large_file(benchmark::State& state) {
  const Nginx server;
  // The server picks the file by the number that begins the path, and what follows the next slash
  // is free.
  const std::string address = server.files_of(GIGABYTE, false) + "/1";
  TestProject project(R"(
  with open(ctx.destination_root / "film.mp4", "wb") as film:
   film.truncate(1000000000)
  ctx.emit(Item(key="film", url="u", path="film.mp4")))",
                      MEMORY);
  project.run();
  const std::string ours = project.address() + "/file?key=film";
  const auto fetch = [](const std::string& from, const std::string& header) {
    // With --fail, curl reports an HTTP error in its exit code, so a short error page cannot pass
    // for a fast download.
    if (run_program({"/usr/bin/curl", "--silent", "--fail", "--output", "/dev/null", "--header", header, from}).code !=
        0) {
      throw std::runtime_error("curl failed");
    }
  };
  for (auto _ : state) {
    // The header means nothing. It gives both commands the same shape, and both times include
    // starting curl.
    const double theirs = milliseconds_of([&] { fetch(address, "X: y"); });
    const double our_time = milliseconds_of([&] { fetch(ours, project.authorization()); });
    state.counters["ms"] = our_time;
    state.counters["to_nginx"] = our_time / theirs;
  }
  state.counters["memory_mb"] = project.memory();
}

// One iteration each, because milliseconds_of already repeats what it measures, and a second run
// would emit the same keys again.
BENCHMARK(pages_of_files)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(pages_while_files_land)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(a_large_file)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
