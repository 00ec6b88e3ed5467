/*
 * Lists, reads, creates, changes and deletes projects, and reads their journals. Handlers get or
 * change a project through core.projects, fetch its runs where the answer shows them, and build
 * the JSON with ProjectForm on the thread pool, from values that the job owns. Creating and
 * updating first pass the body through check_for_runs, then check the shape of its members, then
 * make changes. New settings are also remembered for later projects, and show_to_sender must have
 * revealed them in the project before project_response takes it over.
 */
#include <fmt/core.h>

#include <algorithm>

#include "qv_core/api/project_form.hpp"
#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/api/services.hpp"
#include "qv_core/api/strings.hpp"
#include "qv_sdk/commands.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::api {
namespace {

namespace text = qv_sdk::text;
using qv_sdk::commands::sections_in;
using text::array_of;
using text::Json;
using text::JsonArray;
using text::JsonObject;

/// Returns a member of the body, or null if it is missing. Throws HttpError 400 if it isn't an array or an object, as
/// `Container` says.
template <class Container>
const Container* member_if(const JsonObject& body, std::string_view name) {
  // The result points into the body, so the body must outlive it and the member mustn't be erased
  // or replaced meanwhile.
  const Json* const member = body.find(name);
  if (member == nullptr) {
    return nullptr;
  }
  const auto* const container = member->get_if<Container>();
  if (container == nullptr) {
    // For example, "tags": "a" gives "tags must be a list", and "settings": [] gives "settings
    // must be an object".
    throw http::HttpError(
        400, fmt::format("{} must be {}", name, std::same_as<Container, JsonArray> ? "a list" : "an object"));
  }
  return container;
}

std::vector<std::string> texts_in(const JsonArray& list) {
  std::vector<std::string> texts;
  std::ranges::transform(list, std::back_inserter(texts), text_member);
  return texts;
}

/// Returns the id of the plug-in that a body chooses, or `std::nullopt` for null. Throws HttpError 400 if `is_valid` is
/// false for it.
std::optional<std::string> chosen_plugin(const Json& member, const std::function<bool(std::string_view)>& is_valid) {
  const auto* const id = member.get_if<std::string>();
  // Null passes and means no plug-in. A number or another value that isn't a string is refused
  // before is_valid could see it, so past this check a missing id can just mean null.
  if (!member.is_null() && (id == nullptr || !is_valid(*id))) {
    throw http::HttpError(400, fmt::format("no plugin {} is installed", repr(member)));
  }
  return id == nullptr ? std::nullopt : std::optional(*id);
}

void remember_settings(CoreServices& core, const std::string& plugin_id, const JsonObject& settings) {
  // Without known fields for the plug-in, nothing is remembered.
  if (const auto fields = core.settings_fields(plugin_id)) {
    core.remembered_settings.remember(plugin_id, *fields, settings);
  }
}

/// Shows a client what it has just sent, except known secrets. Others aren't shown a text until the plug-in's form says
/// that it is no secret, so this also has the core ask for that form.
void show_to_sender(CoreServices& core, Project& project, const JsonObject& settings, const JsonObject& sections) {
  const std::string plugin_id = project.plugin_id.value_or("");
  // Works on the caller's copy of the project, so the call must come before that copy is moved
  // into a response. The store isn't written here.
  project.settings.reveal(settings, secrecy_of(core.settings_fields(plugin_id)).secret);
  bool is_any_unknown = false;
  for (auto& [id, answers] : project.section_settings) {
    // The |= runs reveal for each section, even once an unknown one was found. With a
    // short-circuiting || in its place, later sections would stay hidden. A section that wasn't
    // sent gets an empty object.
    is_any_unknown |= answers.reveal(text::or_empty<JsonObject>(sections[id]),
                                     core.remembered_answers.secrecy_of(plugin_id, id).secret);
  }
  if (!sections.empty()) {
    // Runs in the background, so the response doesn't wait for the form.
    core.background.start(core.learn_form_for(project, is_any_unknown));
  }
}

/// Returns the project with the new settings as their sender may see them.
Project update_settings(CoreServices& core, const std::string& id, const JsonObject* settings, const Json* sections) {
  // Keeps "not sent" apart from "sent but empty": a missing member becomes std::nullopt, while {}
  // is passed on as an empty object.
  const auto chosen = settings == nullptr ? std::nullopt : std::optional(*settings);
  const auto answers = sections == nullptr ? std::nullopt : std::optional(sections_in(*sections));
  // Storing comes first: if it throws, nothing of the request is remembered.
  Project project = core.projects.set_settings(id, chosen, answers);
  if (answers) {
    core.remembered_answers.remember(*project.plugin_id, *answers);
  }
  if (chosen) {
    remember_settings(core, *project.plugin_id, *chosen);
  }
  show_to_sender(core, project, chosen.value_or(JsonObject()), answers.value_or(JsonObject()));
  return project;
}

// Null means that there is no run for the project. The pointer belongs to the map, which must
// outlive its use.
const run::RunStatus* run_in(const run::LatestRuns::ByProject& runs, const Project& project) {
  const auto found = runs.find(project.id);
  return found == runs.end() ? nullptr : found->second.get();
}

/// Returns the body. Throws HttpError 422 if it contains what can't be sent to a worker, such as half a character.
/// Otherwise every run of the project would fail.
awaitable<JsonObject> check_for_runs(CoreServices& core, JsonObject body) {
  try {
    // The encoded value is thrown away; what counts is whether encoding throws. The body is moved
    // into the job and back out, and the explicit std::move is needed because a captured value
    // would otherwise be copied on return.
    co_return co_await core.pool.run([body = std::move(body)]() mutable {
      qv_sdk::encode_plugin_value(body);
      return std::move(body);
    });
  } catch (const std::invalid_argument& error) {
    throw http::HttpError(422, error.what());
  }
}

awaitable<JsonObject> project_response(CoreServices& core, Project project, std::string locale) {
  // The form is made before the job starts, and both it and the project belong to the job, as this
  // function returns before the job has run.
  return core.pool.run([form = ProjectForm(core, std::move(locale)), project = std::move(project)] {
    return form.with_schema(project);
  });
}

}  // namespace

awaitable<http::Response> list_projects(const Call& call, std::string locale) {
  CoreServices& core = call.services;
  std::vector<Project> projects = core.projects.list();
  std::vector<std::string> ids;
  std::ranges::transform(projects, std::back_inserter(ids), &Project::id);
  // One request covers the runs of all the projects. The ids are copies, since the projects
  // themselves are moved into the job below.
  auto runs = co_await core.runs.for_projects(std::move(ids));
  co_return co_await core.pool.run(
      [form = ProjectForm(core, std::move(locale)), projects = std::move(projects), runs = std::move(runs)] {
        // Written one by one: as one value, thousands of projects take several times the memory of their text.
        std::string list;
        for (const Project& each : projects) {
          // The comma goes before each project but the first: A and B give {"projects":[A,B]}, and
          // no projects give {"projects":[]}.
          list += list.empty() ? "" : ",";
          list += text::write_any_json(form.brief(each, run_in(runs, each)), text::COMPACT);
        }
        return http::written_json_response(fmt::format(R"({{"projects":[{}]}})", list));
      });
}

awaitable<JsonObject> get_project(const Call& call, std::string project_id, std::string locale) {
  CoreServices& core = call.services;
  const Project project = core.projects.get(project_id);
  const auto runs = co_await core.runs.for_projects({project_id});
  const ProjectForm form(core, std::move(locale));
  // Copies the form, the project and the runs instead of moving them, because with_warnings still
  // needs the form and the project after the job.
  JsonObject project_json = co_await core.pool.run([=] {
    JsonObject json = form.with_schema(project, run_in(runs, project));
    json.set("downloaded_files", form.downloaded_files(project));
    return json;
  });
  co_return co_await with_warnings(core, form, project, std::move(project_json));
}

awaitable<JsonObject> create_project(const Call& call, JsonObject body, std::string locale) {
  CoreServices& core = call.services;
  body = co_await check_for_runs(core, std::move(body));
  // Here the plug-in must be installed, whereas update_project just checks that the id is well
  // formed.
  const auto plugin_id =
      chosen_plugin(body["plugin_id"], [&](std::string_view id) { return core.plugins.find(id).has_value(); });
  for (const std::string_view name : {"sources", "tags", "settings"}) {
    // Null counts as missing for these three, so member_if returns null instead of refusing it.
    // This has to happen before the pointers into the body are taken below.
    if (body[name].is_null()) {
      body.erase(name);
    }
  }
  const auto* const sources = member_if<JsonArray>(body, "sources");
  const auto* const tags = member_if<JsonArray>(body, "tags");
  const auto* const settings = member_if<JsonObject>(body, "settings");
  const JsonObject sent_answers = sections_in(body["section_settings"]);
  // Two sets are kept apart from here on. all_answers, which fill_in makes from the sent ones, is
  // stored with the project and remembered for the plug-in; sent_answers goes to the memory of
  // domains and to show_to_sender, so a value that the client didn't send isn't revealed as if it
  // had.
  const JsonObject all_answers = plugin_id ? core.remembered_answers.fill_in(*plugin_id, sent_answers) : sent_answers;
  const std::string destination = text_member(body["destination"]);

  const JsonObject chosen = settings == nullptr ? JsonObject() : *settings;
  // Handed to create, which supplies the project. It refers to locals of this coroutine, which
  // stay alive as the call is awaited in place.
  const auto remember = [&](const Project& project) {
    if (plugin_id) {
      core.remembered_answers.remember(*plugin_id, all_answers);
      remember_settings(core, *plugin_id, chosen);
      core.domain_memory.remember(site_host(project.sources.front()), *plugin_id, chosen, sent_answers);
    }
  };
  // A blank destination becomes std::nullopt, not an empty path.
  Project project = co_await core.projects.create(
      {.name = text_member(body["name"]),
       .sources = sources == nullptr ? std::vector<std::string>() : texts_in(*sources),
       .plugin_id = plugin_id,
       .settings = chosen,
       .section_settings = all_answers,
       .tags = tags == nullptr ? std::vector<std::string>() : texts_in(*tags)},
      text::is_blank(destination) ? std::nullopt : std::optional(text::to_path(destination)), remember);
  if (plugin_id) {
    // The address comes from the plug-in. One from the request could be any address.
    if (std::string preview = core.questions.preview_for(*plugin_id, project.sources); !preview.empty()) {
      // The cover is fetched in the background, so a slow site doesn't delay the answer.
      core.background.start(core.fetch_cover(project.id, std::move(preview)));
    }
  }
  show_to_sender(core, project, chosen, sent_answers);
  co_return co_await project_response(core, std::move(project), std::move(locale));
}

awaitable<JsonObject> update_project(const Call& call, std::string project_id, JsonObject body, std::string locale) {
  CoreServices& core = call.services;
  body = co_await check_for_runs(core, std::move(body));
  // Comes before the changes below, so a refused destination leaves the project as it was. A blank
  // one skips the check.
  if (const std::string destination = text_member(body["destination"]); !text::is_blank(destination)) {
    co_await core.projects.check_destination(project_id, text::to_path(destination));
  }
  Project project = core.projects.get(project_id);
  const auto* const sources = member_if<JsonArray>(body, "sources");
  const auto* const tags = member_if<JsonArray>(body, "tags");
  const auto* const settings = member_if<JsonObject>(body, "settings");
  const Json* const sections = body.find("section_settings");
  // Tells a missing plugin_id from a null one, which chosen_plugin both turns into std::nullopt:
  // missing keeps the plug-in, null is passed to set_plugin.
  const bool chooses_plugin = body.contains("plugin_id");
  // The plug-in may not be installed yet. But its id becomes the name of a folder.
  const auto plugin_id = chosen_plugin(body["plugin_id"], qv_sdk::is_plugin_id);
  // Read before the changes, because project is replaced by the result of each one. Read later, it
  // would be true after the first set_plugin, and the second would run too.
  const bool had_plugin = project.plugin_id.has_value();

  // Each of these is a change of its own: a refusal leaves those before it.
  if (const Json* const name = body.find("name")) {
    project = core.projects.rename(project_id, text_member(*name));
  }
  if (sources != nullptr) {
    project = core.projects.set_sources(project_id, texts_in(*sources));
  }
  if (tags != nullptr) {
    project = core.projects.set_tags(project_id, texts_in(*tags));
  }
  if (const Json* const description = body.find("description")) {
    project = core.projects.set_description(project_id, optional_text(*description));
  }
  // A project without a plug-in gets it before the settings, which are meant for it. With plug-in
  // "a" in place and a body that has "b" and settings, the settings are stored under "a" first,
  // and "b" is set last.
  if (chooses_plugin && !had_plugin) {
    project = core.projects.set_plugin(project_id, plugin_id);
  }
  if (settings != nullptr || sections != nullptr) {
    project = update_settings(core, project_id, settings, sections);
  }
  if (chooses_plugin && had_plugin) {  // the settings were for the plug-in that it had
    project = core.projects.set_plugin(project_id, plugin_id);
  }
  co_return co_await project_response(core, std::move(project), std::move(locale));
}

awaitable<JsonObject> mark_project_seen(const Call& call, std::string project_id, std::string locale) {
  CoreServices& core = call.services;
  Project project = core.projects.mark_seen(project_id);
  auto runs = co_await core.runs.for_projects({project_id});
  // Answers with the brief form, the same one that list_projects has for each project.
  co_return co_await core.pool.run([form = ProjectForm(core, std::move(locale)), project = std::move(project),
                                    runs = std::move(runs)] { return form.brief(project, run_in(runs, project)); });
}

awaitable<JsonObject> delete_project(const Call& call, std::string project_id, bool files) {
  const auto removed = co_await call.services.deletions.remove(std::move(project_id), files);
  co_return JsonObject{{"files_removed", removed.files_removed},
                       {"files_kept", removed.files_kept},
                       {"folder_removed", removed.folder_removed}};
}

awaitable<JsonObject> project_journal(const Call& call, const std::string& project_id, std::int64_t limit,
                                      const std::optional<std::string>& category, std::string locale) {
  CoreServices& core = call.services;
  const Project project = core.projects.get(project_id);
  const auto plugin = project.plugin_id ? core.plugins.find(*project.plugin_id) : std::nullopt;
  // The job may run after this function has returned, so it copies the id, the category and the
  // locale although two of them came as references. The manifest is null if the project has no
  // plug-in or the plug-in isn't installed.
  return core.pool.run(
      [=, project_dir = core.paths.project_dir(project_id), manifest = plugin ? plugin->manifest : nullptr] {
        const JsonArray entries = run::with_existing_records(
            project_dir, project.plugin_id,
            [&](run::ProjectRegistry& records) { return records.journal().entries(limit, category); });
        return JsonObject{{"entries", array_of(entries, [&](const Json& entry) {
                             JsonObject translated = entry.as<JsonObject>();
                             // The text is made at reading time from the stored key and
                             // parameters, so the same entry can be read in another locale later.
                             // It is set on a copy of the entry, and the key and parameters stay
                             // in the answer.
                             translated.set("text", render(manifest.get(), translated["key"].as<std::string>(),
                                                           translated["params"].as<JsonObject>(), locale));
                             return translated;
                           })}};
      });
}

}  // namespace qv_core::api
