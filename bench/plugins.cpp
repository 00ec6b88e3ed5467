// A plug-in as a person meets it: the wait for a probe, the flow of items, and what a worker costs that does nothing.
// `worker_start.cpp` has the plain interpreter to compare with.

#include <benchmark/benchmark.h>
#include <fmt/core.h>

#include "bench/measuring.hpp"
#include "qv_sdk/loop/event_loop.hpp"
#include "tests/end_to_end/test_plugins.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_core;
using plugins::WorkerHarness;

// Readings are only subtracted from one another here, so the clock's starting point does not
// matter.
double now() { return qv_sdk::real_monotonic().count(); }

/// `conversation` returns the seconds that count. Its second argument is the time when its worker was spawned.
void measure(benchmark::State& state, const TestPlugins::Plugin& plugin,
             const std::function<awaitable<double>(WorkerHarness&, double)>& conversation) {
  const auto once = [&]() -> awaitable<void> {
    WorkerHarness harness(plugin);
    // The clock is read once the harness exists, so neither its construction nor its teardown is
    // in the seconds.
    state.SetIterationTime(co_await harness.within(conversation(harness, now())));
  };
  for (auto _ : state) {
    loop::EventLoop().run(once());
  }
}

void from_spawn_to_a_verdict(benchmark::State& state) {
  TestPlugins plugins;
  const auto plugin = plugins.with_script("from qv_sdk import Plugin, serve\nserve(Plugin())");
  measure(state, plugin, [](WorkerHarness& harness, double spawned) -> awaitable<double> {
    co_await harness.probe({"https://site.example/"});
    co_return now() - spawned;
  });
}

/// `more` is Python: further arguments of each Item.
void items(benchmark::State& state, const std::string& more) {
  TestPlugins plugins;
  // `more` lands after a comma inside the call of Item. If it is empty, the call ends in `.jpg',
  // )`, and Python allows that trailing comma.
  const auto plugin = plugins.discovering(
      "\n  for n in range(100_000): ctx.emit(Item(f'photo-{n}', f'https://site.example/photos/{n}.jpg', " + more +
      "))");
  measure(state, plugin, [&](WorkerHarness& harness, double) -> awaitable<double> {
    // The seconds begin with the start command, so the time of the spawn goes unused.
    const double started = now();
    harness.start(plugins.start_command());
    const plugins::RunResult result = co_await harness.collect();
    const double seconds = now() - started;
    // The rate counts the items that arrived, not those that the script was to emit: 100,000 in 2
    // seconds make 50,000 a second.
    state.counters["items_a_second"] = static_cast<double>(result.items.size()) / seconds;
    co_return seconds;
  });
}
void bare_items(benchmark::State& state) { items(state, ""); }
void full_items(benchmark::State& state) {
  items(state,
        "relative_path=f'album/{n}.jpg', parent='album', position=n, published_at=1700000000 + n, "
        "transport=HttpTransport('https://site.example/'), meta={'Camera': 'X100', 'Iso': 200, 'Tags': ['a', 'b']}");
}

// Linux counts a voluntary switch when a thread gives up the processor to wait, so in a process
// that mostly sleeps the sum over its threads tracks how often they woke.
double wakeups_of(std::int64_t process) {
  double sum = 0;
  for (const fs::path& thread : fs::directory_iterator(fmt::format("/proc/{}/task", process))) {
    sum += status_of(std::stoi(thread.filename()), "voluntary_ctxt_switches:");
  }
  return sum;
}

void idle(benchmark::State& state, bool is_in_a_run) {
  TestPlugins plugins;
  const auto plugin = plugins.discovering("ctx.ask_person({}, patience=60)");
  measure(state, plugin, [&](WorkerHarness& harness, double) -> awaitable<double> {
    constexpr int SECONDS = 3;
    // Only a run gets the worker to its question in `discover`, and nothing here answers that.
    if (is_in_a_run) {
      harness.start(plugins.start_command());
    }
    // Lets the work of starting pass, which would otherwise count as wakings of an idle worker.
    co_await loop::sleep(std::chrono::seconds(1));
    const std::int64_t process = harness.session().pid();
    const double before = wakeups_of(process);
    co_await loop::sleep(std::chrono::seconds(SECONDS));
    // The kernel's counts are running totals, so only the difference tells of this span: from 40
    // to 70 in 3 seconds is 10 a second.
    state.counters["wakings_a_second"] = (wakeups_of(process) - before) / SECONDS;
    state.counters["own_mb"] = megabytes_of(process, "RssAnon:");
    state.counters["resident_mb"] = megabytes_of(process, "VmRSS:");
    // This time is the same whatever the worker does; the counters are the result.
    co_return SECONDS;
  });
}
void idle_between_commands(benchmark::State& state) { idle(state, false); }
void idle_in_a_run(benchmark::State& state) { idle(state, true); }

BENCHMARK(from_spawn_to_a_verdict)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(bare_items)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(full_items)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(idle_between_commands)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(idle_in_a_run)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
