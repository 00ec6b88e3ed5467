#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "qv_core/paths.hpp"
#include "qv_core/projects.hpp"
#include "qv_core/run/registry.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/pool.hpp"

namespace qv_core::run {

/// There may be hundreds, and they are handed to the pool for each file.
using Neighbours = std::shared_ptr<const std::vector<Neighbour>>;

/// What the neighbours of a project have in its destination, for as long as a run asks that for each of its files.
/// Their databases stay open from the first question on, since opening one takes longer than fifty questions.
///
/// Records that can't be read are a warning, and aren't asked again.
class NeighbourRecords {
 public:
  using Time = std::chrono::system_clock::time_point;

  NeighbourRecords(loop::Pool& pool, CorePaths paths, std::filesystem::path destination);

  struct Question {
    Neighbours neighbours;
    std::string name;                  ///< of a file in the destination
    std::vector<Holder> holders{};     ///< in the project itself
    std::optional<Time> live_since{};  ///< when the first of the neighbours' runs began that go on
  };

  /// Adds the neighbours' items that have the file on record. If nobody has, it may still be the file of a run that was
  /// killed before it could say so, or have landed a moment ago: then whoever may have brought it counts as its holder,
  /// be it without a key.
  awaitable<std::vector<Holder>> holders_of(Question question);

  awaitable<void> close();

 private:
  struct Held;

  loop::Pool& pool_;
  std::shared_ptr<Held> held_;  ///< by the work in the pool, too, which a cancelled task leaves behind
};

/// Those of the names in a project's destination that its neighbours have on record. For the pool.
std::vector<std::string> names_held_by(const std::vector<Neighbour>& neighbours, const CorePaths& paths,
                                       const std::vector<std::string>& names);

}  // namespace qv_core::run
