// How long everybody else waits while a person with many bookmarks opens the browser or moves one of them.

#include <benchmark/benchmark.h>

#include "bench/other_client.hpp"
#include "qv_core/storage/core_db.hpp"
#include "tests/end_to_end/running_core.hpp"

namespace {

constexpr int LINKS = 3000;

/// Links to as many sites, each with an icon of the usual size of an ICO file.
void write_bookmarks(const std::filesystem::path& install_dir) {
  qv_core::storage::Database db = qv_core::storage::open_core_db(install_dir);
  db.execute("DELETE FROM bookmark WHERE parent = 1");
  db.transaction([&] {
    db.execute(R"(INSERT INTO bookmark (id, parent, position, title, url, added)
        WITH RECURSIVE number(n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM number WHERE n + 1 < ?)
        SELECT n + 2, 1, n, 'The site ' || n, 'https://www.site-' || n || '.example/albums/of/somebody', '' FROM number)",
               LINKS);
    db.execute(R"(INSERT INTO bookmark_icon
        SELECT 'https://www.site-' || position || '.example', 'image/x-icon', zeroblob(15086), '' FROM bookmark
        WHERE parent = 1)");
  });
}

void bookmarks(benchmark::State& state, const std::vector<std::pair<std::string, std::string>>& requests) {
  const TemporaryFolder home;
  write_bookmarks(home.path() / "install");
  const RunningCore core(home.path());

  OtherClient other(core.client());
  Client client = core.client();
  for (auto _ : state) {
    for (const auto& [request, body] : requests) {
      if (client.ask(request, "", body).status != 200) {
        state.SkipWithError("refused");
      }
    }
  }
  state.counters["longest_wait_of_another_ms"] = other.longest_wait_ms();
}

BENCHMARK_CAPTURE(bookmarks, tree, {{"GET /api/bookmarks", ""}})->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(bookmarks, move_there_and_back,
                  {{"POST /api/bookmarks/2/move", R"({"position": 2999})"},
                   {"POST /api/bookmarks/2/move", R"({"position": 0})"}})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
