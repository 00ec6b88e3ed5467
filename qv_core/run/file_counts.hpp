#pragma once

#include <optional>
#include <string>

#include "qv_core/projects.hpp"
#include "qv_core/run/registry.hpp"

namespace qv_core::run {

/// What a project holds, counted in the pool. Nothing if its records can't be read.
awaitable<std::optional<Holdings>> count_files(loop::Pool& pool, std::filesystem::path project_dir);

/// Counts the files of those projects that have run before files were counted.
awaitable<void> count_uncounted_projects(ProjectRepository& projects, loop::Pool& pool, CorePaths paths);

}  // namespace qv_core::run
