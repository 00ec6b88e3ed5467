// How long a person waits for a plug-in to begin: a worker from its start to its end, beside the plain interpreter.

#include <benchmark/benchmark.h>

#include "tests/end_to_end/program.hpp"

namespace {

const std::vector<std::string> PLAIN = {PLAIN_PYTHON, "-I", "-S"};
const std::vector<std::string> WORKER = {DIST "/qv-core", "--run-worker"};

void script(benchmark::State& state, std::vector<std::string> command, const char* text) {
  const TemporaryFolder folder;
  command.push_back(folder.write("script.py", text));
  for (auto _ : state) {
    if (run(command).code != 0) {
      state.SkipWithError("the script failed");
    }
  }
}

BENCHMARK_CAPTURE(script, empty_in_plain_interpreter, PLAIN, "")->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(script, empty_in_worker, WORKER, "")->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(script, import_qv_sdk, WORKER, "import qv_sdk")->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
