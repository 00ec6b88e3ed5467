#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace simulation {

/// What came of one life.
struct Story {
  std::uint64_t seed = 0;
  std::vector<std::string> steps{};   ///< what has happened, a sentence each
  std::vector<std::string> broken{};  ///< the promises that the program hasn't kept
  std::filesystem::path folder;       ///< with the installation and the downloads; removed if nothing is broken
};

/// Makes up a life from the seed: a site, a few projects in one or more folders, and a person who uses them while the
/// core or a worker is killed now and then. Lives it with the shipped program, and looks at what is there in the end.
/// Mishaps come at a certain request to the site, and not by the clock, so a seed repeats its life as nearly as threads
/// allow. Several lives may be lived at once.
Story live(std::uint64_t seed);

}  // namespace simulation
