#include "qv_core/run/latest_runs.hpp"

#include "qv_core/run/registry.hpp"

namespace qv_core::run {
namespace {

/// With what lies in the projects' databases today: a run's row says how it went, and not what the project holds.
std::vector<std::shared_ptr<const RunStatus>> counted(std::vector<RunStatus> runs, const CorePaths& paths) {
  std::vector<std::shared_ptr<const RunStatus>> all;
  for (RunStatus& run : runs) {
    run.counts = counts_in(paths.project_dir(run.project_id), run.plugin_id.value_or(""));
    all.push_back(std::make_shared<const RunStatus>(std::move(run)));
  }
  return all;
}

}  // namespace

awaitable<LatestRuns::ByProject> LatestRuns::of(std::vector<std::string> project_ids) {
  constexpr std::size_t AT_ONCE = 500;
  std::vector<RunStatus> from_earlier;
  for (std::size_t i = 0; i < project_ids.size(); ++i) {
    if (!known_.contains(project_ids[i])) {
      if (auto last = history_.last_of(project_ids[i])) {
        from_earlier.push_back(*std::move(last));
      } else {
        known_.emplace(project_ids[i], nullptr);
      }
    }
    if (i % AT_ONCE == AT_ONCE - 1) {
      co_await loop::next_turn();
    }
  }

  ByProject runs;
  if (!from_earlier.empty()) {
    const auto count = [runs = std::move(from_earlier), paths = paths_] { return counted(runs, paths); };
    const std::uint64_t recounts = recounts_;
    for (const auto& run : co_await pool_.run(count)) {
      runs.emplace(run->project_id, run);
      if (run->counts && recounts == recounts_) {  // else this may be the state of before
        known_.emplace(run->project_id, run);
      }
    }
  }
  for (const std::string& id : project_ids) {
    if (const auto known = known_.find(id); known != known_.end() && known->second) {
      runs.insert_or_assign(id, known->second);  // which may have ended meanwhile
    }
  }
  co_return runs;
}

awaitable<void> LatestRuns::recount(std::string project_id) {
  ++recounts_;
  const auto known = known_.find(project_id);
  if (known == known_.end() || !known->second) {
    co_return;
  }
  const std::shared_ptr<const RunStatus> before = known->second;
  const auto count = [run = *before, paths = paths_] { return counted({run}, paths).front(); };
  if (const auto now = co_await pool_.run(count); now->counts && known_[project_id] == before) {
    known_[project_id] = now;
  }
}

}  // namespace qv_core::run
