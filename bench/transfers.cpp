// Downloads as a person waits for them: whole runs, from the request to the end. The same files are fetched in turns by
// other programs, from the same server and with six connections too. They go to a folder in memory, where no disk hides
// what the programs cost, and once to a disk.

#include <benchmark/benchmark.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <deque>
#include <map>

#include "bench/nginx.hpp"
#include "bench/test_project.hpp"
#include "qv_sdk/support/files.hpp"
#include "tests/loopback_site.hpp"

namespace {

namespace fs = std::filesystem;

constexpr int ROUNDS = 3;
constexpr std::int64_t WAITING = 100'000;

struct Files {
  std::string address;
  std::int64_t count;
  std::int64_t size;
};

void check(const fs::path& folder, const Files& files) {
  const auto whole = std::ranges::count_if(fs::directory_iterator(folder), [&](const fs::directory_entry& entry) {
    return entry.is_regular_file() && std::cmp_equal(entry.file_size(), files.size);
  });
  if (whole != files.count) {
    throw std::runtime_error(fmt::format("{} of {} files have come", whole, files.count));
  }
}

/// Returns the lines of a plug-in that fetches these files, and then writes down the most memory that its worker has
/// had. It avoids `ctx.project_dir`: importing `pathlib` takes 20 ms, which would count as time of the run.
std::string fetching(const Files& files, const std::string& at_the_end = "") {
  return fmt::format(R"(
  from qv_sdk.transfer import Pump, Wanted
  try:
   with Pump(ctx, connections=6) as pump:
    for n in range({}):
     url = f"{}/{{n}}"
     pump.submit(Wanted(key=url, url=url, relative_path=str(n)))
    {}
  except Stopped:
   pass
  with open("/proc/self/status") as status, open(__file__ + ".peak", "w") as peak:
   peak.write(next(line for line in status if line.startswith("VmHWM:")).split()[1]))",
                     files.count, files.address, at_the_end);
}

double worker_megabytes(const TestProject& project) {
  return std::stod(qv_sdk::read_file(project.plugin_dir() / "worker.py.peak")) / 1024;
}

using Command = std::vector<std::string>;

double fetch_with(const Command& command, const Files& files, const fs::path& parent) {
  const TemporaryFolder folder(parent);
  const auto start_time = std::chrono::steady_clock::now();
  const ProcessResult result = run_program(command, {}, folder.path());
  const double seconds = seconds_since(start_time);
  if (result.code != 0) {
    throw std::runtime_error(command.front() + " failed: " + result.err);
  }
  check(folder.path(), files);
  return seconds;
}

double median(std::vector<double> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

using Commands = std::map<std::string, Command>;

/// The other programs, by name. For a single file, there is no use in any but curl.
Commands other_programs(const Files& files, const std::string& certificate, const TemporaryFolder& lists) {
  std::string addresses;
  std::string with_names;
  for (std::int64_t n = 0; n < files.count; ++n) {
    addresses += fmt::format("{}/{}\n", files.address, n);
    with_names += fmt::format("url={0}/{1}\noutput={1}\n", files.address, n);
  }
  Commands commands{{"curl",
                     {"/usr/bin/curl", "--silent", "--show-error", "--cacert", certificate, "--parallel",
                      "--parallel-max", "6", "-K", lists.write("curl", with_names)}}};
  if (files.count > 1) {
    const std::string list = lists.write("addresses", addresses);
    const std::string certificate_option = "--ca-certificate=" + certificate;
    commands["aria2"] = {"/usr/bin/aria2c", "--quiet", certificate_option, "-j6", "-x1", "-i", list};
    commands["wget2"] = {"/usr/bin/wget2", "--quiet", "--no-hsts", certificate_option, "--max-threads=6", "-i", list};
  }
  return commands;
}

void compare(benchmark::State& state, std::int64_t count, std::int64_t size, bool with_tls, const fs::path& parent) {
  if (std::cmp_less(fs::space(parent).available, count * size + 1'000'000'000)) {
    throw std::runtime_error("there is no room for it in " + parent.string());
  }
  const Nginx server;
  const Files files{server.files_of(size, with_tls), count, size};
  const TemporaryFolder lists(MEMORY);
  const Commands commands = other_programs(files, server.certificate(), lists);
  for (auto _ : state) {
    std::map<std::string, std::vector<double>> seconds;
    for (int round = 0; round < ROUNDS; ++round) {
      sync();  // while others have left much to write, our files are flushed one by one
      {
        TestProject project(fetching(files), parent, {"SSL_CERT_FILE=" + server.certificate()});
        seconds["ours"].push_back(project.run());
        check(project.destination(), files);
        state.counters["worker_mb"] = std::max(state.counters["worker_mb"].value, worker_megabytes(project));
      }
      for (const auto& [name, command] : commands) {
        seconds[name].push_back(fetch_with(command, files, parent));
      }
    }
    const double ours = median(seconds["ours"]);
    state.SetIterationTime(ours);
    state.counters["to_curl"] = ours / median(seconds["curl"]);
    for (const auto& [name, command] : commands) {
      state.counters[name + "_s"] = median(seconds[name]);
    }
  }
}

/// Measures the memory that each file costs a worker while it waits for its turn, since the host responds to nobody.
void measure_waiting_files(benchmark::State& state) {
  const LoopbackSite silent([](LoopbackSite::Visit& visit) { visit.wait(std::chrono::hours(1)); });
  const auto megabytes_with = [&](std::int64_t count) {
    TestProject project(fetching({silent.address("/albums/2026"), count, 0}, "raise Stopped"), MEMORY);
    project.run();
    return worker_megabytes(project);
  };
  for (auto _ : state) {
    const double few = megabytes_with(100);
    const double many = megabytes_with(100 + WAITING);
    state.counters["worker_mb"] = many;
    state.counters["bytes_each"] = (many - few) * (1 << 20) / WAITING;
  }
}

/// Returns how long the good files of a run take. `wanted` has a Python expression for the list of all addresses.
/// The run ends when so many files have come.
double seconds_for(const Nginx& server, std::int64_t good, const std::string& wanted) {
  TestProject project(fmt::format(R"(
  import os, time
  from qv_sdk.transfer import Pump, Wanted
  good = "{}"
  broken = good.rsplit("/", 1)[0] + "/broken"
  try:
   with Pump(ctx) as pump:
    for n, url in enumerate({}):
     pump.submit(Wanted(key=str(n), url=url, relative_path="all/" + str(n)))
    folder = ctx.destination_root / "all"
    while not folder.exists() or sum(not name.endswith(".part") for name in os.listdir(folder)) < {}: time.sleep(0.01)
    raise Stopped
  except Stopped:
   pass)",
                                  server.files_of(1000, false), wanted, good),
                      MEMORY);
  return project.run();
}

/// How long 3,000 small files take from one host, alone and behind those of others that never respond.
void measure_silent_hosts(benchmark::State& state) {
  const Nginx server;
  const auto never = [](LoopbackSite::Visit& visit) { visit.wait(std::chrono::hours(1)); };
  std::deque<LoopbackSite> sites;
  std::string silent;
  for (std::int64_t i = 0; i < state.range(0); ++i) {
    silent += fmt::format("'{}', ", sites.emplace_back(never, fmt::format("127.0.1.{}", i + 1)).address("/"));
  }
  const std::string good = "[f'{good}/{n}' for n in range(3000)]";
  for (auto _ : state) {
    state.counters["alone_s"] = seconds_for(server, 3000, good);
    state.SetIterationTime(seconds_for(
        server, 3000, fmt::format("[f'{{site}}{{n}}' for site in [{}] for n in range(50)] + {}", silent, good)));
  }
}

/// How long 1,980 small files take, alone and among 20 others of their host that are broken.
void measure_broken_files(benchmark::State& state) {
  const Nginx server;
  for (auto _ : state) {
    state.counters["alone_s"] = seconds_for(server, 1980, "[f'{good}/{n}' for n in range(1980)]");
    state.SetIterationTime(seconds_for(server, 1980, "[f'{good if n % 100 else broken}/{n}' for n in range(2000)]"));
  }
}

/// An exception that ended the program would leave nginx and gigabytes of files behind.
void guarded(benchmark::State& state, const auto& work) {
  try {
    work();
  } catch (const std::exception& error) {
    state.SkipWithError(error.what());
  }
}

void ten_thousand_files(benchmark::State& state, bool with_tls, bool on_disk) {
  guarded(state, [&] { compare(state, 10'000, 20'000, with_tls, on_disk ? SHIPPED_FOLDER.parent_path() : MEMORY); });
}
void one_file(benchmark::State& state, std::int64_t size, bool with_tls) {
  guarded(state, [&] { compare(state, 1, size, with_tls, MEMORY); });
}
void waiting_files(benchmark::State& state) {
  guarded(state, [&] { measure_waiting_files(state); });
}
void beside_silent_hosts(benchmark::State& state) {
  guarded(state, [&] { measure_silent_hosts(state); });
}
void beside_broken_files(benchmark::State& state) {
  guarded(state, [&] { measure_broken_files(state); });
}

BENCHMARK_CAPTURE(ten_thousand_files, plain, false, false)->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(ten_thousand_files, tls, true, false)->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(ten_thousand_files, to_disk, false, true)->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(one_file, 200_mb, 200'000'000, false)->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(one_file, 2_gb, 2'000'000'000, false)->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(one_file, 2_gb_tls, 2'000'000'000, true)->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond);
BENCHMARK(waiting_files)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(beside_silent_hosts)->Arg(3)->Arg(60)->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond);
BENCHMARK(beside_broken_files)->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond);

}  // namespace
