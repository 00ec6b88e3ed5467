#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "qv_core/paths.hpp"
#include "qv_core/projects.hpp"
#include "qv_core/run/file_reservations.hpp"
#include "qv_core/run/registry.hpp"
#include "qv_core/run/status.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/thread_pool.hpp"

namespace qv_core::run {

/// Shared, since there may be hundreds, and they are handed to the pool for each file.
using Neighbours = std::shared_ptr<const std::vector<Neighbour>>;

using Paths = std::shared_ptr<const std::vector<std::string>>;

std::vector<std::string> folded(const std::vector<std::string>& paths, const qv_sdk::NameRules& names);

/// Returns which of these files in a project's destination its neighbours have on record. Folds their paths by the
/// rules of their disk, `names`. Throws FileError if a neighbour's records can't be read, since nobody knows then which
/// files are its own.
awaitable<FilesOfOthers> on_record_among(loop::ThreadPool& pool, CorePaths core_paths,
                                         std::vector<Neighbour> neighbours, Paths paths, qv_sdk::NameRules names);

/// Tells the neighbours which version they have of files that the project leaves to them. It may have fetched a newer
/// one than they know, which they would take for a change by the person, and never refresh. Or they have only
/// recognised the file, and nobody else knows whether the person has changed it since it was fetched. `paths` are the
/// project's own. Blocks on the disk of its destination. Leaves out neighbours whose records can't be changed.
void copy_versions_to_neighbours(const CorePaths& core_paths, const Project& project,
                                 const std::vector<Neighbour>& neighbours, const std::vector<std::string>& paths);

/// Tells a run who else has a file on record, among the projects that share a folder. The run needs that for each file,
/// so the neighbours' databases stay open after the first query: opening one takes longer than fifty queries.
///
/// If a neighbour's records can't be read, that is logged, and they aren't tried again. All paths are those of files in
/// the destination.
class NeighbourRecords {
 public:
  using Time = FileReservations::Time;

  /// `threads` are those for work in the destination.
  NeighbourRecords(loop::ThreadPool& pool, loop::ThreadPool& threads, CorePaths paths,
                   std::filesystem::path destination, qv_sdk::NameRules names);

  /// An item, with its key and address, wants to have this path.
  struct Query {
    Neighbours neighbours;
    std::string path;
    std::string key;
    std::optional<std::string> url{};
    bool is_there = false;                    ///< a file has the path
    std::vector<ItemFile> holders{};          ///< in the project itself
    std::map<std::string, Time> live_runs{};  ///< `FileReservations::live_runs` of the neighbours
    FileReservations::Moment moment = 0;      ///< when that was found
  };

  struct Result {
    /// Those of the query, and the neighbours' items that have the path on record. If there are none, a file that is
    /// there may still belong to a run that was killed before it could say so. Then this has the item that has brought
    /// it, or an empty `ItemFile` if a neighbour's records can't be read: nobody knows then whose the file is.
    std::vector<ItemFile> holders{};

    /// An item of a neighbour with the same key, but another path, which is that in the destination. If there are
    /// several, one with the same address.
    std::optional<ItemFile> elsewhere{};

    /// Whether the file isn't as any of the `holders` has it on record, and a live run may have fetched it.
    bool is_new = false;

    /// Whether it has come a moment ago, or a live run had it when it began, so that it may still come on record.
    bool is_recent = false;
  };
  awaitable<Result> find(Query query);

  awaitable<void> close();

 private:
  struct Impl;

  loop::ThreadPool& pool_;
  loop::ThreadPool& threads_;
  const std::filesystem::path destination_;
  std::shared_ptr<Impl> impl_;  ///< shared with work in the pool, which may outlive a cancelled task
};

}  // namespace qv_core::run
