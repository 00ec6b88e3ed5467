#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace simulation {

/// What has happened in one scenario.
struct Report {
  std::uint64_t seed = 0;
  std::vector<std::string> steps{};   ///< what has happened, a sentence each
  std::vector<std::string> broken{};  ///< a sentence for each broken invariant
  std::filesystem::path folder;       ///< with the installation and the downloads; removed if nothing is broken
};

/// Makes up a scenario from the seed: a site, a few projects in one or more folders, and a person who uses them while
/// the core or a worker is killed now and then. Plays it with the shipped program, and checks the invariants at the
/// end. Incidents come at a certain request to the site, and not by the clock, so a seed repeats its scenario as nearly
/// as threads allow. Thread-safe: several scenarios may run at once.
Report run_scenario(std::uint64_t seed);

}  // namespace simulation
