// What a person does with a project of a million files, and how long others wait meanwhile: a client that asks the core
// for something else, and one that changes another file of the project.

#include <benchmark/benchmark.h>

#include "bench/items.hpp"
#include "bench/other_client.hpp"
#include "bench/test_project.hpp"

namespace {

constexpr std::int64_t ITEMS = 1'000'000;

/// A project of a million files, in which a run is going on.
class LargeProject : public TestProject {
 public:
  LargeProject()
      : TestProject(R"(
  import time
  while not ctx.stopping:
   ctx.tick()
   time.sleep(0.01))") {
    write_items(project_dir(), ITEMS);
    client().ask("POST " + path() + "/run");
    wait_until([&] { return client().ask("GET " + path()).body.find(R"("state":"running")") != std::string::npos; });
  }
};

void look_at_a_million_files(benchmark::State& state, const std::string& query) {
  static const LargeProject project;
  Client client = project.client();
  OtherClient other(project.client());
  for (auto _ : state) {
    client.ask("GET " + project.path() + "/items?" + query);
  }
  state.counters["longest_wait_of_another_ms"] = other.longest_wait_ms();
}

void change_a_million_files(benchmark::State& state, const std::string& method, const std::string& what,
                            const std::string& body) {
  const LargeProject project;
  OtherClient other(project.client());
  OtherClient writer(project.client(), "PATCH " + project.path() + "/items",
                     fmt::format(R"({{"keys": ["{}"], "favorite": true}})", key_of(ITEMS / 2)));
  for (auto _ : state) {
    project.client().ask(fmt::format("{} {}{}", method, project.path(), what), "", body);
  }
  state.counters["longest_wait_of_another_ms"] = other.longest_wait_ms();
  state.counters["longest_wait_of_another_writer_ms"] = writer.longest_wait_ms();
}

/// Returns the keys of every tenth file, as JSON.
std::string hundred_thousand_keys() {
  std::string keys;
  for (std::int64_t n = 0; n < ITEMS; n += 10) {
    keys += fmt::format(R"({}"{}")", n == 0 ? "" : ", ", key_of(n));
  }
  return keys;
}

BENCHMARK_CAPTURE(look_at_a_million_files, five_new_ones, fmt::format("since={}", ITEMS - 5))
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look_at_a_million_files, first_page, "")->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look_at_a_million_files, by_size, "order=size")->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(look_at_a_million_files, search, "search=00012")->UseRealTime()->Unit(benchmark::kMillisecond);

BENCHMARK_CAPTURE(change_a_million_files, all_are_seen, "PATCH", "/items", R"({"scope": "all", "seen": true})")
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(change_a_million_files, many_are_thrown_away, "POST", "/items/discard",
                  fmt::format(R"({{"keys": [{}]}})", hundred_thousand_keys()))
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
