/*
 * Counts what projects hold by reading their records in the thread pool. One function returns the
 * numbers for a single project after a run, the other goes through the projects without a count,
 * one at a time, and stores what it finds.
 */
#include "qv_core/run/file_counts.hpp"

#include "qv_sdk/support/logger.hpp"

namespace qv_core::run {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.run.file_counts");

}  // namespace

awaitable<std::optional<CountsAfterRun>> count_after_run(loop::ThreadPool& pool, const CorePaths& paths,
                                                         const Project& project) {
  return pool.run([project_dir = paths.project_dir(project.id), plugin_id = project.plugin_id.value_or("")] {
    return try_records(project_dir, plugin_id, [](ProjectRegistry& records) {
      return CountsAfterRun{.files = records.holdings(), .items = records.snapshot()};
    });
  });
}

awaitable<void> count_uncounted_projects(ProjectRepository& projects, loop::ThreadPool& pool, CorePaths paths) {
  std::vector<Project> uncounted = projects.list();
  std::erase_if(uncounted, [](const Project& project) { return project.files_count || !project.plugin_id; });
  if (!uncounted.empty()) {
    LOG.info("counting the files of {} project(s) for the first time", uncounted.size());
  }
  for (const Project& project : uncounted) {
    const auto count = [project_dir = paths.project_dir(project.id)] {
      return try_records(project_dir, "",
                         [](const ProjectRegistry& records) { return std::optional(records.holdings()); });
    };
    // Unreadable records and a missing result both end up as an empty optional. Such a project
    // stays without a count, and the next call tries it again.
    const auto holdings = (co_await pool.run(count)).value_or(std::nullopt);
    try {
      // The list is a copy from before the waits, so the project is looked up anew, and a newer
      // count isn't overwritten.
      if (holdings && !projects.get(project.id).files_count) {  // a run may have ended meanwhile
        projects.note_files(project.id, holdings->files, holdings->bytes);
      }
    } catch (const UnknownProject&) {
      continue;  // deleted meanwhile
    }
  }
}

}  // namespace qv_core::run
