/*
 * Shows the deleted projects and lets a person restore one, forget one or empty the trash. The
 * records are held by `core.trash`, and the handlers translate between it and the client.
 * Restoring takes the longest path: the record becomes a project again, its form is built in the
 * pool, and warnings are added last.
 */
#include "qv_core/api/project_form.hpp"
#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/api/services.hpp"
#include "qv_core/settings/core_sections.hpp"

namespace qv_core::api {

using qv_sdk::text::array_of;
using qv_sdk::text::JsonObject;

JsonObject list_trash(const Call& call) {
  const CoreServices& core = call.services;
  // The rest of a record is only for its restore, and is never shown: a plug-in's settings may contain anything.
  const auto listed = [&](const DeletedProject& record) {
    return JsonObject{
        {"id", record.id},
        {"name", record.project.name},
        {"destination", core.projects.load_destination(record.destination).string()},
        {"plugin_id", record.project.plugin_id},
        {"sources", array_of(record.project.sources)},
        {"tags", array_of(record.project.tags)},
        {"files_removed", record.files_removed},
        {"deleted_at", record.deleted_at},
    };
  };
  // If no limit is set, the default is reported, so the client needs none of its own.
  return {{"trash", array_of(core.trash.list(), listed)},
          {"limit", core.trash_limit().value_or(settings::DEFAULT_TRASH_LIMIT)}};
}

awaitable<JsonObject> restore_from_trash(const Call& call, std::string record_id, std::string locale) {
  CoreServices& core = call.services;
  const Project project = core.trash.restore(record_id);
  const ProjectForm form(core, std::move(locale));
  // The lambda copies the form and the project, so the pool works on its own copies while the
  // coroutine keeps both for the warnings.
  JsonObject project_json = co_await core.pool.run([=] { return form.with_schema(project); });
  co_return co_await with_warnings(core, form, project, std::move(project_json));
}

http::Response forget_deleted(const Call& call, const std::string& record_id) {
  call.services.trash.forget(record_id);
  return {204};
}

http::Response empty_trash(const Call& call) {
  call.services.trash.clear();
  return {204};
}

}  // namespace qv_core::api
