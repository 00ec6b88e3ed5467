// simulate [--seed N] [--rounds N] [--at-once N]: runs random scenarios, several side by side, with seeds from N on.
// Prints those that broke an invariant, or a single one in any case. CONTRIBUTING.md says how to read that.

#include <fmt/format.h>

#include <atomic>
#include <iostream>
#include <mutex>
#include <thread>

#include "qv_core/support/arguments.hpp"
#include "tests/simulation/scenario.hpp"

namespace {

// Joins the report into one string and writes it with a flush, so it is out even if a later life
// takes the program down. The folder is named only with a broken invariant, as it is gone
// otherwise.
void print(const simulation::Report& report) {
  std::string text =
      fmt::format("\nseed {}{}\n", report.seed, report.broken.empty() ? "" : ", in " + report.folder.string());
  for (std::size_t step = 0; step < report.steps.size(); ++step) {
    text += fmt::format("{:4}. {}\n", step + 1, report.steps[step]);
  }
  for (const std::string& sentence : report.broken) {
    text += "  BROKEN: " + sentence + '\n';
  }
  std::cout << text << std::flush;
}

}  // namespace

int main(int count, char** words) {
  std::uint64_t seed = 1;
  std::uint64_t rounds = 100;
  // hardware_concurrency() may return 0 if it can't tell; the default is at least two lives side
  // by side.
  std::uint64_t at_once = std::max(2U, std::thread::hardware_concurrency());
  const auto number_into = [](std::uint64_t& place) {
    return [&place](std::string_view value) {
      place = static_cast<std::uint64_t>(qv_core::int_value(value, 0, INT64_MAX));
    };
  };
  const qv_core::CommandLine line{
      "simulate",
      "Random lives of the program",
      {{"--seed", "N", "the first seed", number_into(seed)},
       {"--rounds", "N", "how many lives", number_into(rounds)},
       {"--at-once", "N", "how many lives at once: with many, threads meet at rarer moments", number_into(at_once)}}};
  if (const auto end = line.read(std::vector<std::string>(words + 1, words + count))) {
    (end->code == 0 ? std::cout : std::cerr) << end->text;
    return end->code;
  }

  // Hands out the rounds: a thread takes the next number until they run out. With seed 5 and 3
  // rounds, the seeds 5, 6 and 7 are played once each, in whichever thread is free.
  std::atomic<std::uint64_t> next = 0;
  std::atomic<std::uint64_t> failed = 0;
  std::mutex printing;
  const auto run_rounds = [&] {
    for (std::uint64_t round = next++; round < rounds; round = next++) {
      const simulation::Report report = simulation::run_scenario(seed + round);
      failed += report.broken.empty() ? 0 : 1;
      if (!report.broken.empty() || rounds == 1) {
        const std::lock_guard lock(printing);
        print(report);
      }
    }
  };
  {
    // The threads are joined at the end of this block, so failed is final when it is read below,
    // and what run_rounds refers to outlives them.
    std::vector<std::jthread> threads;
    threads.reserve(at_once);
    for (std::uint64_t i = 0; i < at_once; ++i) {
      threads.emplace_back(run_rounds);
    }
  }
  std::cout << fmt::format("{} of {} lives broke a promise\n", failed.load(), rounds);
  return failed == 0 ? 0 : 1;
}
