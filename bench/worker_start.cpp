// How long a person waits for a plug-in to begin: a worker from its start to its end, beside the plain interpreter.

#include <benchmark/benchmark.h>

#include "tests/end_to_end/program.hpp"

namespace {

// Writes the text to a file once, before the loop, so that the timed part is a whole process: its
// start, the script and its end. The command is a copy, because the script's path is appended to
// it.
void script(benchmark::State& state, std::vector<std::string> command, const char* text) {
  const TemporaryFolder folder;
  command.push_back(folder.write("script.py", text));
  for (auto _ : state) {
    // A program that fails early would pass for a fast one, so a failure ends the measurement.
    if (run_program(command).code != 0) {
      state.SkipWithError("the script failed");
      break;
    }
  }
}

// With -I and -S, neither the person's environment variables nor the site module add to the time.
void plain_interpreter(benchmark::State& state) { script(state, {PLAIN_PYTHON, "-I", "-S"}, ""); }
void worker(benchmark::State& state) { script(state, {PROGRAM, "--run-worker"}, ""); }
void worker_importing_qv_sdk(benchmark::State& state) { script(state, {PROGRAM, "--run-worker"}, "import qv_sdk"); }
void worker_importing_small_modules(benchmark::State& state) {
  script(state, {PROGRAM, "--run-worker"},
         "from qv_sdk import addresses, body, categories, clock, domains, engine, headers, manners, metrics, paths, "
         "refusals");
}

// Real time counts, because the work happens in a child process, whose processor time isn't this
// one's.
BENCHMARK(plain_interpreter)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(worker)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(worker_importing_qv_sdk)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(worker_importing_small_modules)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
