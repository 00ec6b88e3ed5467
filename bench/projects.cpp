// What a long list of projects costs whoever asks for it, and whoever asks for something else meanwhile.

#include <benchmark/benchmark.h>

#include "bench/other_client.hpp"
#include "qv_core/storage/core_db.hpp"
#include "tests/end_to_end/running_core.hpp"
#include "tests/plugin_files.hpp"

namespace {

/// As somebody has them who has used every part of the form.
void write_projects(const std::filesystem::path& install_dir, std::int64_t count) {
  qv_core::storage::Database db = qv_core::storage::open_core_db(install_dir);
  db.execute(R"(INSERT INTO project (id, name, destination, plugin_id, created_at)
      WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < ?)
      SELECT printf('%016x', n), 'Project ' || n, '/home/somebody/Downloads/' || n, 'site', '2026-01-01T00:00:00+00:00'
      FROM number)",
             count);
  for (const char* sql :
       {"INSERT INTO project_source SELECT id, 0, 'https://www.site.example/albums/' || id FROM project",
        "INSERT INTO project_source SELECT id, 1, 'https://other.example/albums/' || id FROM project",
        "INSERT INTO project_tag SELECT id, 'holidays' FROM project",
        R"(INSERT INTO project_settings SELECT id, 'site', '{"password": "secret", "a": "one", "b": 2, "c": true}'
           FROM project)",
        R"(INSERT INTO project_section_settings SELECT id, 'site', 'album', '{"pictures": true}' FROM project)",
        R"(INSERT INTO run (id, project_id, plugin_id, trigger, started_at, result)
           SELECT id, id, 'site', 'manual', created_at, 'completed' FROM project)"}) {
    db.execute(sql);
  }
}

void list_of_projects(benchmark::State& state) {
  const TemporaryFolder home;
  write_plugin(home, "install/plugins/site",
               R"("settings_schema": [{"id": "s", "label": "l", "fields": [
                    {"id": "password", "type": "secret", "label": "l"},
                    {"id": "a", "type": "string", "label": "l", "default": "x"}]}])");
  write_projects(home.path() / "install", state.range(0));
  const RunningCore core(home.path());

  OtherClient other(core.client());
  Client client = core.client();
  for (auto _ : state) {
    client.ask("GET /api/projects");
  }
  state.counters["longest_wait_of_another_ms"] = other.longest_wait_ms();
}

BENCHMARK(list_of_projects)->Arg(500)->Arg(1000)->Arg(2000)->Arg(4000)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
