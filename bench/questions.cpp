// How long a person waits to learn who takes an address. `worker_start.cpp` has the plain interpreter to compare with.

#include <benchmark/benchmark.h>
#include <fmt/core.h>

#include "tests/end_to_end/running_core.hpp"
#include "tests/plugin_files.hpp"

namespace {

/// Each of the plug-ins thinks for `state.range(1)` milliseconds about an address that is new to it.
void detection(benchmark::State& state) {
  const TemporaryFolder home;
  for (int n = 0; n < state.range(0); ++n) {
    const std::string folder = fmt::format("install/plugins/plugin-{}", n);
    write_plugin(home, folder);
    home.write(folder + "/worker.py", fmt::format(R"(
import time
from qv_sdk import Plugin, Probe, Verdict, serve
class Thinking(Plugin):
 def probe(self, ctx, urls):
  time.sleep({})
  return [Probe(url, Verdict.MINE) for url in urls]
serve(Thinking())
)",
                                                  static_cast<double>(state.range(1)) / 1000));
  }
  const RunningCore core(home.path());
  Client client = core.client();
  int address_count = 0;
  for (auto _ : state) {
    const std::string address = fmt::format(R"({{"source": "site.example/{}"}})", ++address_count);
    if (client.ask("POST /api/detect", "", address).body.find("mine") == std::string::npos) {
      state.SkipWithError("nobody takes the address");
      break;
    }
  }
}

BENCHMARK(detection)
    ->ArgNames({"plugins", "thinking_ms"})
    ->Args({1, 0})
    ->Args({8, 0})
    ->Args({8, 2000})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
