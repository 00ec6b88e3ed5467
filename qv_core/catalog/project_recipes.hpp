#pragma once

#include <stdexcept>
#include <string>

#include "qv_core/catalog/submit.hpp"
#include "qv_core/catalog/updater.hpp"
#include "qv_core/mcp/wrapper.hpp"
#include "qv_core/projects.hpp"
#include "qv_core/run/manager.hpp"

namespace qv_core::catalog {

/// There is no recipe of the catalogue that a person could say anything about.
class NotCatalogRecipe : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Which recipe a project runs on. Only its plug-in knows how it chooses one, so that is asked each time. All of it
/// throws UnknownProject.
class ProjectRecipes {
 public:
  struct Services {
    const CorePaths& paths;
    const ProjectRepository& projects;
    run::RunManager& runs;
    mcp::ToolCaller& caller;
    const CatalogUpdater& updater;
    Submitter& submitter;
  };

  explicit ProjectRecipes(const Services& core) : core_(core) {}

  /// What the plug-in tells of the recipe, with at least its "entry" and "version", and as "fix" what
  /// `CatalogUpdater::fix_for` does. Empty when it is none of the catalogue's.
  awaitable<qv_sdk::text::JsonObject> recipe_of(std::string project_id) const;

  /// Tells the makers that the recipe doesn't work. Throws NotCatalogRecipe and SubmitFailed.
  awaitable<void> signal(std::string project_id) const;

 private:
  awaitable<std::optional<std::int64_t>> landed(std::string project_id) const;

  const Services core_;
};

}  // namespace qv_core::catalog
