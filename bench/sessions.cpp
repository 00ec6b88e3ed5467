// What workers cost the core: the wait for a handshake, and the longest time for which the loop does nothing else while
// many of them start or one of them talks. `worker_start.cpp` has the plain interpreter to compare with.

#include <benchmark/benchmark.h>
#include <fmt/core.h>

#include "bench/measuring.hpp"
#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "tests/end_to_end/scripted_workers.hpp"

namespace {

using namespace qv_core;
using ipc::WorkerSession;

/// Runs `work` beside a task that wants to be woken every millisecond, and notes the longest that it had to wait.
void measure_pauses(benchmark::State& state, const std::function<awaitable<void>()>& work) {
  double longest_pause = 0;
  const auto heartbeat = [&]() -> awaitable<void> {
    while (true) {
      const loop::Deadline asleep = loop::now();
      co_await loop::sleep(std::chrono::milliseconds(1));
      longest_pause = std::max(longest_pause, seconds_since(asleep));
    }
  };
  const auto measure = [&](loop::ThreadPool& pool) -> awaitable<void> {
    co_await pool.run([] {});  // the core has threads, and some system calls take longer then
    co_await loop::race(heartbeat(), work());
  };
  for (auto _ : state) {
    loop::EventLoop events;
    events.run(measure(events.pool()));
  }
  state.counters["longest_pause_ms"] = longest_pause * 1000;
}

void from_spawn_to_handshake(benchmark::State& state) {
  ScriptedWorkers workers;
  const ipc::Command command = workers.command("greet()");
  measure_pauses(state, [&]() -> awaitable<void> {
    const loop::Deadline spawned = loop::now();
    WorkerSession session = co_await ipc::open_session(command, "");
    state.SetIterationTime(seconds_since(spawned));
    co_await session.close();
  });
}

void a_hundred_workers_at_once(benchmark::State& state) {
  ScriptedWorkers workers;
  const ipc::Command command = workers.command("greet(); connection.receive(); os._exit(0)");
  measure_pauses(state, [&]() -> awaitable<void> {
    std::vector<WorkerSession> sessions;
    const auto open = [&]() -> awaitable<void> { sessions.push_back(co_await ipc::open_session(command, "")); };
    loop::TaskGroup tasks(co_await boost::asio::this_coro::executor, "workers");
    for (int i = 0; i < 100; ++i) {
      tasks.start(open());
    }
    co_await tasks.wait();
    state.counters["opened"] = static_cast<double>(sessions.size());
    for (WorkerSession& session : sessions) {
      co_await session.close();
    }
  });
}

/// `frame` is a Python expression.
void frames_from_one_worker(benchmark::State& state, const char* frame, int count) {
  ScriptedWorkers workers;
  const std::string script = fmt::format("frame = {}\nfor _ in range({}): connection.send(frame)", frame, count);
  measure_pauses(state, [&]() -> awaitable<void> {
    WorkerSession session = co_await workers.open(script);
    const loop::Deadline greeted = loop::now();
    int received = 0;
    while (co_await session.receive(RealSeconds(30))) {
      ++received;
    }
    state.counters["frames_a_second"] = received / seconds_since(greeted);
    co_await session.close();
  });
}
void small_frames(benchmark::State& state) {
  frames_from_one_worker(state, "log('download.timeout', {'seconds': 30}, 'core')", 1'000'000);
}
void largest_frames(benchmark::State& state) {
  frames_from_one_worker(state, "state([{'kind': 'item', 'key': 'k' * 20, 'url': 'u' * 145}] * 50_000)", 10);
}

BENCHMARK(from_spawn_to_handshake)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(a_hundred_workers_at_once)->Iterations(5)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(small_frames)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(largest_frames)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
