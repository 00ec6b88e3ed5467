/*
 * Answers what each project's last run was: from memory, else from the history, and by counting
 * the items in the project's own database if the history has no counts. The counting is done in
 * the thread pool, and the cache may change during each `co_await`. So a result is kept only if
 * `recounts_`, or the cached pointer, is still what it was before the wait. Before items change,
 * `invalidate_counts` has to be called, and `add` or `recount` afterwards.
 */
#include "qv_core/run/latest_runs.hpp"

#include "qv_core/run/registry.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::run {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.run.latest_runs");

/// Returns the runs with counts from the projects' own databases.
std::vector<std::shared_ptr<const RunStatus>> with_counts(std::vector<RunStatus> runs, const CorePaths& paths) {
  std::vector<std::shared_ptr<const RunStatus>> counted;
  for (RunStatus& run : runs) {
    // This is done in a thread of the pool, so it works on copies and touches no member of
    // `LatestRuns`.
    run.counts = counts_in(paths.project_dir(run.project_id), run.plugin_id.value_or(""));
    counted.push_back(std::make_shared<const RunStatus>(std::move(run)));
  }
  return counted;
}

}  // namespace

awaitable<LatestRuns::ByProject> LatestRuns::of(std::vector<std::string> project_ids, ProjectIds running) {
  constexpr std::size_t BATCH_SIZE = 500;
  // Noted before the first wait. If `invalidate_counts` or `recount` is called meanwhile, the
  // numbers differ below.
  const std::uint64_t recounts = recounts_;
  std::vector<RunStatus> uncounted;
  for (std::size_t i = 0; i < project_ids.size(); ++i) {
    // A cached null counts as known too, so a project that has never run is looked up once.
    if (!cache_.contains(project_ids[i]) && !running.contains(project_ids[i])) {
      std::optional<RunStatus> last = history_.last_of(project_ids[i]);
      if (last && !last->counts) {
        uncounted.push_back(*std::move(last));
      } else {
        if (last) {
          // Stored counts are good enough here, but `with_checked_counts` will count this project
          // again.
          unchecked_.insert(project_ids[i]);
        }
        cache_.emplace(project_ids[i], last ? std::make_shared<const RunStatus>(*std::move(last)) : nullptr);
      }
    }
    // Lets others have their turn after each 500 projects: with 1200 ids, after the 500th and the
    // 1000th.
    if (i % BATCH_SIZE == BATCH_SIZE - 1) {
      co_await loop::yield();
    }
  }

  ByProject runs;
  if (!uncounted.empty()) {
    const auto count = [runs = std::move(uncounted), paths = paths_] { return with_counts(runs, paths); };
    const auto counted = co_await pool_.run(count);
    if (recounts == recounts_) {  // otherwise the counts may be old already
      keep_counts(counted);
    }
    for (const auto& run : counted) {
      runs.emplace(run->project_id, run);
      // A run whose counts are missing or outdated is still returned, but not cached, so the next
      // call tries again.
      if (run->counts && recounts == recounts_) {
        cache_.emplace(run->project_id, run);
      }
    }
  }
  for (const std::string& id : project_ids) {
    if (const auto cached = cache_.find(id); cached != cache_.end() && cached->second) {
      runs.insert_or_assign(id, cached->second);  // a newer run may have ended meanwhile
    }
  }
  co_return runs;
}

void LatestRuns::invalidate_counts(std::string_view project_id) {
  // Comes before the database is touched, so that a count under way is discarded even if the
  // stored counts can't be dropped.
  ++recounts_;
  try {
    history_.drop_counts(project_id);
  } catch (const storage::DatabaseError& error) {  // on a full disk, too, a person can throw files away
    LOG.warning("the counts of project {} may be old after the next start: {}", project_id, error.what());
  }
}

awaitable<std::shared_ptr<const RunStatus>> LatestRuns::with_checked_counts(std::string project_id) {
  // Has to come first, since it is `of` that finds out whether the counts are unchecked. The
  // second call then picks up what `recount` has put into the cache.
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
  const auto cached = cache_.find(project_id);
  if (cached != cache_.end()) {
    return cached->second && cached->second->resumable.value_or(false);
  }
  const auto last = history_.last_of(project_id);
  return last && last->resumable.value_or(false);
}

void LatestRuns::forget(const std::string& project_id) {
  // Raises `recounts_`, so that an `of` still counting can't bring the project back into the
  // cache.
  invalidate_counts(project_id);
  unchecked_.erase(project_id);
  cache_.erase(project_id);
}

awaitable<void> LatestRuns::recount(std::string project_id) {
  ++recounts_;
  unchecked_.erase(project_id);
  const auto cached = cache_.find(project_id);
  if (cached == cache_.end() || !cached->second) {
    co_return;
  }
  const std::shared_ptr<const RunStatus> before = cached->second;
  const auto count = [run = *before, paths = paths_] { return with_counts({run}, paths).front(); };
  const auto counted = co_await pool_.run(count);
  // If the pointer has changed, a newer run has ended or the project was forgotten during the
  // count. The result then belongs to a run that is no longer the last, and is thrown away.
  if (const auto current = cache_.find(project_id);
      counted->counts && current != cache_.end() && current->second == before) {
    current->second = counted;
    keep_counts({&counted, 1});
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
