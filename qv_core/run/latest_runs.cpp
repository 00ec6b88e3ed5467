#include "qv_core/run/latest_runs.hpp"

#include "qv_core/run/registry.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::run {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.run.latest_runs");

/// Returns the runs with counts from the projects' own databases.
std::vector<std::shared_ptr<const RunStatus>> counted(std::vector<RunStatus> runs, const CorePaths& paths) {
  std::vector<std::shared_ptr<const RunStatus>> all;
  for (RunStatus& run : runs) {
    run.counts = counts_in(paths.project_dir(run.project_id), run.plugin_id.value_or(""));
    all.push_back(std::make_shared<const RunStatus>(std::move(run)));
  }
  return all;
}

}  // namespace

awaitable<LatestRuns::ByProject> LatestRuns::of(std::vector<std::string> project_ids, ProjectIds running) {
  constexpr std::size_t AT_ONCE = 500;
  const std::uint64_t recounts = recounts_;
  std::vector<RunStatus> uncounted;
  for (std::size_t i = 0; i < project_ids.size(); ++i) {
    if (!known_.contains(project_ids[i]) && !running.contains(project_ids[i])) {
      std::optional<RunStatus> last = history_.last_of(project_ids[i]);
      if (last && !last->counts) {
        uncounted.push_back(*std::move(last));
      } else {
        if (last) {
          unchecked_.insert(project_ids[i]);
        }
        known_.emplace(project_ids[i], last ? std::make_shared<const RunStatus>(*std::move(last)) : nullptr);
      }
    }
    if (i % AT_ONCE == AT_ONCE - 1) {
      co_await loop::yield();
    }
  }

  ByProject runs;
  if (!uncounted.empty()) {
    const auto count = [runs = std::move(uncounted), paths = paths_] { return counted(runs, paths); };
    const auto now = co_await pool_.run(count);
    if (recounts == recounts_) {  // otherwise the counts may be old already
      keep_counts(now);
    }
    for (const auto& run : now) {
      runs.emplace(run->project_id, run);
      if (run->counts && recounts == recounts_) {
        known_.emplace(run->project_id, run);
      }
    }
  }
  for (const std::string& id : project_ids) {
    if (const auto known = known_.find(id); known != known_.end() && known->second) {
      runs.insert_or_assign(id, known->second);  // a newer run may have ended meanwhile
    }
  }
  co_return runs;
}

void LatestRuns::expect_recount(std::string_view project_id) {
  ++recounts_;
  try {
    history_.drop_counts(project_id);
  } catch (const storage::DatabaseError& error) {  // on a full disk, too, a person can throw files away
    LOG.warning("the counts of project {} may be old after the next start: {}", project_id, error.what());
  }
}

awaitable<std::shared_ptr<const RunStatus>> LatestRuns::surely_counted(std::string project_id) {
  ByProject runs = co_await of({project_id});
  if (unchecked_.contains(project_id)) {
    co_await recount(project_id);
    runs = co_await of({project_id});
  }
  const auto last = runs.find(project_id);
  co_return last == runs.end() ? nullptr : last->second;
}

/// The database may not have the end of a run yet that is known here.
bool LatestRuns::is_resumable(const std::string& project_id) const {
  const auto known = known_.find(project_id);
  if (known != known_.end()) {
    return known->second && known->second->resumable.value_or(false);
  }
  const auto last = history_.last_of(project_id);
  return last && last->resumable.value_or(false);
}

void LatestRuns::forget(const std::string& project_id) {
  expect_recount(project_id);
  unchecked_.erase(project_id);
  known_.erase(project_id);
}

awaitable<void> LatestRuns::recount(std::string project_id) {
  ++recounts_;
  unchecked_.erase(project_id);
  const auto known = known_.find(project_id);
  if (known == known_.end() || !known->second) {
    co_return;
  }
  const std::shared_ptr<const RunStatus> before = known->second;
  const auto count = [run = *before, paths = paths_] { return counted({run}, paths).front(); };
  const auto now = co_await pool_.run(count);
  if (const auto current = known_.find(project_id);
      now->counts && current != known_.end() && current->second == before) {
    current->second = now;
    keep_counts({&now, 1});
  }
}

void LatestRuns::keep_counts(std::span<const std::shared_ptr<const RunStatus>> runs) {
  try {
    history_.keep_counts(runs);
  } catch (const storage::DatabaseError& error) {
    LOG.warning("projects will be counted again after the next start: {}", error.what());
  }
}

}  // namespace qv_core::run
