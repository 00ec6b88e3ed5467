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

/// What the neighbours of a project have on record in its destination, for as long as a run asks for each of its files.
/// Their databases stay open from the first question on, since opening one takes longer than fifty questions.
///
/// Records that can't be read are a warning, and aren't asked again.
class NeighbourRecords {
 public:
  NeighbourRecords(loop::Pool& pool, CorePaths paths);

  /// The items that have the file on record, which `name` names in the project's destination.
  awaitable<std::vector<Holder>> holders_of(Neighbours neighbours, std::string name);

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
