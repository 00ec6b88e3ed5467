#include "qv_core/catalog/project_recipes.hpp"

#include <fmt/core.h>

#include "qv_core/run/status.hpp"
#include "qv_sdk/commands.hpp"

namespace qv_core::catalog {

using qv_sdk::text::Json;
using qv_sdk::text::JsonObject;

awaitable<JsonObject> ProjectRecipes::recipe_of(std::string project_id) const {
  const Project project = services_.projects.get(project_id);
  if (!project.plugin_id || project.sources.empty()) {
    co_return JsonObject();
  }
  const auto state_dir = qv_sdk::commands::state_dir_of(services_.paths.project_dir(project.id), *project.plugin_id);
  mcp::CallOutcome outcome = co_await services_.caller.call(
      "catalog_recipe", {{"url", project.sources.front()}, {"state_dir", state_dir.string()}},
      {.audience = mcp::Audience::CORE, .plugin_id = project.plugin_id});
  JsonObject recipe = std::move(outcome.structured);
  const auto* const entry = recipe["entry"].get_if<std::string>();
  const auto* const version = recipe["version"].get_if<std::int64_t>();
  if (outcome.is_error || entry == nullptr || version == nullptr) {
    co_return JsonObject();
  }
  Json fix = co_await services_.updater.fix_for(*project.plugin_id, *entry, *version);
  recipe.erase("fix");  // the plug-in may have sent one, and the core's comes last
  recipe.set("fix", std::move(fix));
  co_return recipe;
}

awaitable<void> ProjectRecipes::signal(std::string project_id) const {
  const std::optional<std::string> plugin_id = services_.projects.get(project_id).plugin_id;
  const JsonObject recipe = co_await recipe_of(project_id);
  if (!plugin_id || recipe.empty()) {
    throw NotCatalogRecipe(fmt::format("project {} does not run on a catalogue recipe", project_id));
  }
  const auto landed = co_await files_landed(project_id);
  co_await services_.submitter.signal(*plugin_id, recipe["entry"].as<std::string>(),
                                      recipe["version"].as<std::int64_t>(), landed);
}

/// Returns how many files the project's present or last run has landed. Returns `std::nullopt` if there was none, or if
/// it was before the core's start: its count is gone, and a 0 would read as if the run had found nothing.
awaitable<std::optional<std::int64_t>> ProjectRecipes::files_landed(std::string project_id) const {
  const auto runs = co_await services_.runs.for_projects({project_id});
  const auto run = runs.find(project_id);
  if (run == runs.end()) {
    co_return std::nullopt;
  }
  try {
    co_return services_.runs.status(run->second->id).landed;
  } catch (const run::UnknownRun&) {
    co_return std::nullopt;
  }
}

}  // namespace qv_core::catalog
