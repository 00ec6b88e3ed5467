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

/// Shared, since there may be hundreds, and they are handed to the pool for each file.
using Neighbours = std::shared_ptr<const std::vector<Neighbour>>;

/// Tells a run who else has a file of some name on record, among the projects that share the folder. The run asks that
/// for each of its files, so the neighbours' databases stay open after the first question: opening one takes longer
/// than fifty questions.
///
/// If a neighbour's records can't be read, that is logged, and they aren't asked again.
class NeighbourRecords {
 public:
  using Time = std::chrono::system_clock::time_point;

  NeighbourRecords(loop::Pool& pool, CorePaths paths, std::filesystem::path destination);

  struct Question {
    Neighbours neighbours;
    std::string name;                  ///< of a file in the destination
    std::vector<Holder> holders{};     ///< in the project itself
    std::optional<Time> live_since{};  ///< when the oldest of the neighbours' present runs began
  };

  /// Returns `holders`, and the neighbours' items that have the file on record. If there are none, the file may still
  /// belong to a run that was killed before it could say so, or may have landed a moment ago. Then the item that may
  /// have brought it is returned as its holder, or an empty `Holder` if nobody knows which one that is.
  awaitable<std::vector<Holder>> holders_of(Question question);

  awaitable<void> close();

 private:
  struct Held;

  loop::Pool& pool_;
  std::shared_ptr<Held> held_;  ///< shared with work in the pool, which may outlive a cancelled task
};

/// Returns those of the names in a project's destination that its neighbours have on record. Blocks on the disk, so
/// call it in the pool.
std::vector<std::string> names_held_by(const std::vector<Neighbour>& neighbours, const CorePaths& paths,
                                       const std::vector<std::string>& names);

}  // namespace qv_core::run
