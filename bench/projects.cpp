// What a long list of projects costs the client that asks for it, and how long others wait meanwhile.

#include <benchmark/benchmark.h>

#include "bench/measuring.hpp"
#include "bench/other_client.hpp"
#include "qv_core/storage/core_db.hpp"
#include "qv_core/storage/project_db.hpp"
#include "tests/end_to_end/running_core.hpp"
#include "tests/plugin_files.hpp"

namespace {

/// What the last run of each project has left, in a database of its own.
void write_records(const std::filesystem::path& projects_dir, std::int64_t count) {
  const TemporaryFolder sample;
  qv_core::storage::open_project_db(sample.path()).execute(R"(
      INSERT INTO item (key, plugin_id, state, created_at, updated_at, path, size, seq, landed_seq)
      WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < 40)
      SELECT 'file ' || n, 'site', 'done', '2026-01-01T00:00:00.000+00:00', '2026-01-01T00:00:00.000+00:00',
             n || '.jpg', 1000, n, n
      FROM number)");
  for (std::int64_t n = 1; n <= count; ++n) {
    const auto project_dir = projects_dir / fmt::format("{:016x}", n);
    create_directories(project_dir);
    copy_file(sample.path() / qv_core::storage::PROJECT_DB_NAME, project_dir / qv_core::storage::PROJECT_DB_NAME);
  }
}

/// Writes projects of somebody who has used every part of the form.
void write_projects(const std::filesystem::path& install_dir, std::int64_t count) {
  qv_core::storage::Database db = qv_core::storage::open_core_db(install_dir);
  db.execute(R"(INSERT INTO project (id, name, destination, plugin_id, created_at, files_count, files_size)
      WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < ?)
      SELECT printf('%016x', n), 'Project ' || n, '/home/somebody/Downloads/' || n, 'site', '2026-01-01T00:00:00+00:00', 40, 40000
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
  write_records(install_dir / "projects", count);
}

/// An installation with `projects` projects, each of which has run.
class Collection {
 public:
  explicit Collection(std::int64_t projects) : home_(MEMORY) {
    write_plugin(home_, "install/plugins/site",
                 R"("settings_schema": [{"id": "s", "label": "l", "fields": [
                      {"id": "password", "type": "secret", "label": "l"},
                      {"id": "a", "type": "string", "label": "l", "default": "x"}]}])");
    write_projects(home_.path() / "install", projects);
  }

  RunningCore start() const { return RunningCore(home_.path()); }

 private:
  const TemporaryFolder home_;
};

void list_of_projects(benchmark::State& state) {
  const Collection collection(state.range(0));
  const RunningCore core = collection.start();
  Client client = core.client();
  client.ask("GET /api/projects");  // what each project holds is counted once
  OtherClient other(core.client());
  for (auto _ : state) {
    client.ask("GET /api/projects");
  }
  state.counters["longest_wait_of_another_ms"] = other.longest_wait_ms();
}

/// The first list after a start, and what the core keeps of its memory once a window has read ten of them.
void first_list_of_projects(benchmark::State& state) {
  const Collection collection(state.range(0));
  collection.start().client().ask("GET /api/projects");  // what each project holds is counted once
  double longest_ms = 0;
  double memory = 0;
  for (auto _ : state) {
    const RunningCore core = collection.start();
    OtherClient other(core.client());
    Client client = core.client();
    const auto start_time = std::chrono::steady_clock::now();
    client.ask("GET /api/projects");
    state.SetIterationTime(seconds_since(start_time));
    for (int more = 9; more > 0; --more) {
      client.ask("GET /api/projects");
    }
    longest_ms = std::max(longest_ms, other.longest_wait_ms());
    memory = std::max(memory, megabytes_of(core.process.id(), "VmRSS:"));
  }
  state.counters["longest_wait_of_another_ms"] = longest_ms;
  state.counters["memory_after_ten_mb"] = memory;
}

BENCHMARK(list_of_projects)->Arg(500)->Arg(1000)->Arg(2000)->Arg(4000)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(first_list_of_projects)->Arg(3000)->Iterations(3)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
