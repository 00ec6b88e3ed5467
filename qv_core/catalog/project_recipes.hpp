#pragma once

#include <stdexcept>
#include <string>

#include "qv_core/catalog/submit.hpp"
#include "qv_core/catalog/updater.hpp"
#include "qv_core/mcp/wrapper.hpp"
#include "qv_core/projects.hpp"
#include "qv_core/run/manager.hpp"

namespace qv_core::catalog {

/// The project doesn't run on a recipe of the catalogue.
class NotCatalogRecipe : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Finds out which recipe a project runs on. Only its plug-in knows how it chooses one, so every call asks the plug-in.
/// Both functions throw UnknownProject.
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

  explicit ProjectRecipes(const Services& services) : services_(services) {}

  /// Returns what the plug-in says of the recipe: at least its "entry" and "version". The core adds "fix", the result
  /// of `CatalogUpdater::fix_for`. Returns an empty object if the recipe isn't from the catalogue.
  awaitable<qv_sdk::text::JsonObject> recipe_of(std::string project_id) const;

  /// Tells the makers of the recipe that it doesn't work. Throws NotCatalogRecipe and SubmitFailed.
  awaitable<void> signal(std::string project_id) const;

 private:
  awaitable<std::optional<std::int64_t>> files_landed(std::string project_id) const;

  const Services services_;
};

}  // namespace qv_core::catalog
