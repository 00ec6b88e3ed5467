/*
 * Turns a project, its run and its plug-in's manifest into the JSON of responses, and finds the
 * warnings to show before a start. The constructor takes a snapshot of the services, and the const
 * methods work from that, their arguments and the disk. `with_schema` extends what `brief` builds,
 * and `with_warnings` adds to an object that is already written. It checks the records in the
 * pool, but looks into the destination on the disk threads, under a time limit.
 */
#include "qv_core/api/project_form.hpp"

#include <algorithm>

#include "qv_core/api/forms.hpp"
#include "qv_core/api/run_form.hpp"
#include "qv_core/api/services.hpp"
#include "qv_core/support/path_text.hpp"
#include "qv_sdk/commands.hpp"
#include "qv_sdk/loop/race.hpp"

namespace qv_core::api {
namespace {

namespace fs = std::filesystem;
using qv_sdk::text::array_of;
using qv_sdk::text::Json;
using qv_sdk::text::JsonObject;
using qv_sdk::text::object_of;

// Passes on just the `open` part of each section's answers, so nothing else that they hold reaches
// a response.
JsonObject shown_sections(const Project& project) {
  return object_of(project.section_settings, [](const auto&, const auto& answers) { return answers.open; });
}

/// Returns false if the folder can't be listed within a moment. Its disk isn't plugged in then, or sleeps.
awaitable<bool> has_entries(DiskThreads& disks, fs::path folder) {
  constexpr RealSeconds MOMENT(1);
  const auto look = [folder] {
    // Given an error code, the iterator's constructor doesn't throw but yields the end iterator,
    // so a missing or unreadable folder counts as one without entries.
    std::error_code unknown;
    return fs::directory_iterator(folder, unknown) != fs::directory_iterator();
  };
  try {
    // Running out of time gives an empty optional here, whereas `DiskTimeout` is thrown. Both have
    // to end as false, or a slow disk would fail the whole response instead of just leaving out a
    // warning.
    co_return (co_await loop::with_timeout(disks.run(folder, look), MOMENT)).value_or(false);
  } catch (const DiskTimeout&) {
    co_return false;
  }
}

}  // namespace

ProjectForm::ProjectForm(const CoreServices& services, std::string locale)
    : paths_(services.paths),
      downloads_(services.downloads().in_force),
      installed_(services.plugins.installed()),
      queued_positions_(services.runs.queued_positions()),
      locale_(std::move(locale)) {}

JsonObject ProjectForm::brief(const Project& project, const run::RunStatus* run) const {
  const qv_sdk::Manifest* const manifest = manifest_of(project.plugin_id);
  const auto position = queued_positions_.find(project.id);
  const bool names_plugin = project.plugin_id && !project.plugin_id->empty();
  // Stays a lambda because it dereferences `plugin_id`, which is valid only where `names_plugin`
  // is true.
  const auto state_dir = [&] {
    return qv_sdk::commands::state_dir_of(paths_.project_dir(project.id), *project.plugin_id).string();
  };
  // Read once, so that `has_cover` and `cover_at` can't disagree within a response.
  const std::optional<std::string> cover_at = thumbs::cover_stamp(paths_.project_dir(project.id));
  return {
      {"id", project.id},
      {"name", project.name},
      {"destination", project.destination.string()},
      {"plugin_id", project.plugin_id},
      {"plugin_name", manifest == nullptr ? Json() : manifest->display_name(locale_)},
      {"plugin_state_dir", names_plugin ? Json(state_dir()) : Json()},
      {"runnable", manifest != nullptr},
      {"queued_position", position == queued_positions_.end() ? Json() : Json(position->second)},
      {"created_at", project.created_at},
      {"seen", project.seen},
      {"sources", array_of(project.sources)},
      {"sites", array_of(project.sites())},
      {"tags", array_of(project.tags)},
      {"description", project.description},
      {"settings", project.settings.open},
      {"section_settings", shown_sections(project)},
      {"run", run == nullptr ? Json() : Json(localised_run(manifest_of(run->plugin_id), run->to_dict(), locale_))},
      {"files_count", project.files_count},
      {"files_size", project.files_size},
      {"has_cover", cover_at.has_value()},
      {"cover_at", cover_at},
  };
}

JsonObject ProjectForm::with_schema(const Project& project, const run::RunStatus* run) const {
  JsonObject form = brief(project, run);
  // Without an installed plug-in, the form has no `settings_schema` member at all, rather than a
  // null one.
  if (const qv_sdk::Manifest* const manifest = manifest_of(project.plugin_id)) {
    const auto filled = [&](const auto& section) {
      return section_dict(section, {&manifest->i18n, locale_}, project.settings.secret);
    };
    form.set("settings_schema", array_of(manifest->settings_schema, filled));
  }
  return form;
}

bool ProjectForm::expects_empty_folder(const Project& project) const {
  const auto has_items = [](const run::ProjectRegistry& records) { return records.has_items(); };
  // The folders are compared first, so the records of a project in the shared downloads folder
  // aren't even opened.
  return !same_folder(project.destination, downloads_) &&
         !run::try_records(paths_.project_dir(project.id), project.plugin_id.value_or(""), has_items)
              .value_or(true);  // no warning if the records can't be read
}

std::int64_t ProjectForm::downloaded_files(const Project& project) const {
  // Unreadable records count as 0, so a caller can't tell them from a project without downloads.
  return run::try_records(paths_.project_dir(project.id), "",
                          [](const run::ProjectRegistry& records) { return records.downloaded_count(); })
      .value_or(0);
}

// The result points into `installed_` and mustn't outlive this form. A project without a plug-in
// id gives null, since an empty optional equals no id.
const qv_sdk::Manifest* ProjectForm::manifest_of(const std::optional<std::string>& plugin_id) const {
  const auto is_it = [&](const plugins::InstalledPlugin& plugin) { return plugin.id() == plugin_id; };
  const auto found = std::ranges::find_if(installed_, is_it);
  return found == installed_.end() ? nullptr : found->manifest.get();
}

awaitable<JsonObject> with_warnings(CoreServices& core, ProjectForm form, Project project, JsonObject project_json) {
  std::vector<std::string_view> codes;
  if (!is_true(project_json["runnable"])) {
    codes.emplace_back("no_plugin");
  }
  // The folder is looked at only if the records leave the question open. The lambda owns copies of
  // the form and the project, so the pool's thread shares neither with this coroutine.
  if (co_await core.pool.run([form, project] { return form.expects_empty_folder(project); }) &&
      co_await has_entries(core.disks, project.destination)) {
    codes.emplace_back("destination_not_empty");
  }
  if (!codes.empty()) {
    project_json.set("warnings", array_of(codes));
  }
  co_return project_json;
}

}  // namespace qv_core::api
