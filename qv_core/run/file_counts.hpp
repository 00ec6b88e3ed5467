#pragma once

#include <optional>
#include <string>

#include "qv_core/projects.hpp"
#include "qv_core/run/registry.hpp"

namespace qv_core::run {

/// What a project holds after a run.
struct CountsAfterRun {
  Holdings files{};        ///< of the whole project
  CountsSnapshot items{};  ///< of its plug-in
};

/// Counts in the pool. Returns `std::nullopt` if the project's records can't be read.
awaitable<std::optional<CountsAfterRun>> count_after_run(loop::ThreadPool& pool, const CorePaths& paths,
                                                         const Project& project);

/// Counts the files of projects that have no count yet, such as those that only an older version of the core has run.
awaitable<void> count_uncounted_projects(ProjectRepository& projects, loop::ThreadPool& pool, CorePaths paths);

}  // namespace qv_core::run
