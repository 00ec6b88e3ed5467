#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "qv_core/paths.hpp"
#include "qv_core/run/history.hpp"
#include "qv_core/run/queue.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/thread_pool.hpp"

namespace qv_core::run {

/// Remembers how each project's last run has ended, and the counts of the project's items, for lists of projects. A run
/// from before the core's start is read from the core's database. If that doesn't have its counts, the project's items
/// are counted.
class LatestRuns {
 public:
  using ByProject = std::unordered_map<std::string, std::shared_ptr<const RunStatus>>;

  LatestRuns(History& history, loop::ThreadPool& pool, CorePaths paths)
      : history_(history), pool_(pool), paths_(std::move(paths)) {}

  void add(std::shared_ptr<const RunStatus> run) {
    unchecked_.erase(run->project_id);
    cache_.insert_or_assign(run->project_id, run);
  }

  /// Returns the last run of each project that has ever run. For projects that are `running`, it looks nothing up, and
  /// returns only what is known at once.
  awaitable<ByProject> of(std::vector<std::string> project_ids, ProjectIds running = {});

  /// To be called before the states of a project's items change, by a run or otherwise, with `add` or `recount` after
  /// it. Otherwise a core that is killed in between would show the old counts after its next start.
  void invalidate_counts(std::string_view project_id);
  awaitable<void> recount(std::string project_id);

  /// Returns the project's last run, or null if it has never run. Counts the project's items unless that has been done
  /// since the core's start: counts that were stored before are good for a list of projects, but another version of the
  /// program may have changed the project since.
  awaitable<std::shared_ptr<const RunStatus>> with_checked_counts(std::string project_id);

  /// Returns whether the project's last run has left something to continue.
  bool is_resumable(const std::string& project_id) const;

  void forget(const std::string& project_id);

 private:
  void keep_counts(std::span<const std::shared_ptr<const RunStatus>> runs);

  History& history_;
  loop::ThreadPool& pool_;
  CorePaths paths_;
  ByProject cache_;                            ///< null for a project that has never run
  std::unordered_set<std::string> unchecked_;  ///< projects whose counts were kept by an earlier launch
  std::uint64_t recounts_ = 0;
};

}  // namespace qv_core::run
