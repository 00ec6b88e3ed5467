// Every file of a project has its path checked, some of them several times: 100,000 paths through each check.

#include "qv_sdk/paths.hpp"

#include <benchmark/benchmark.h>
#include <fmt/core.h>

#include "tests/temporary_folder.hpp"

namespace {

void check_paths(benchmark::State& state, const auto& check) {
  const TemporaryFolder root;
  std::vector<std::string> paths(100'000);
  for (std::size_t i = 0; i < paths.size(); ++i) {
    paths[i] = fmt::format("artist/gallery {}/{:06} picture.jpg", i / 1000, i % 100);
    if (i % 2 == 0 && i % 1000 < 100) {  // so half of them are there
      root.write(paths[i], "");
    }
  }
  for (auto _ : state) {
    for (const std::string& path : paths) {
      benchmark::DoNotOptimize(check(root.path(), path));
    }
  }
}

void ensure_relative(benchmark::State& state) {
  check_paths(state, [](const auto& /*root*/, const auto& path) { return qv_sdk::ensure_relative(path, "path"); });
}
void resolve_within(benchmark::State& state) { check_paths(state, qv_sdk::resolve_within); }
void resolve_for_write(benchmark::State& state) { check_paths(state, qv_sdk::resolve_for_write); }

BENCHMARK(ensure_relative)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(resolve_within)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(resolve_for_write)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
