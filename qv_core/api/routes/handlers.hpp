#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "qv_core/api/router.hpp"

namespace qv_core::plugins {
struct InstalledPlugin;
}

namespace qv_core::run {
struct Selection;
}

/// The handlers of the route table in `routes.cpp`. Each section is defined in the source file of its name.
namespace qv_core::api {

// meta: what the core says of itself

qv_sdk::text::JsonObject health(const Call& call);
qv_sdk::text::JsonObject about_this_build(const Call& call);
awaitable<qv_sdk::text::JsonObject> capabilities(const Call& call);

/// Returns what the new-project wizard needs before a person has typed anything.
qv_sdk::text::JsonObject defaults(const Call& call);

/// Returns what is known of a newer version, without asking the feed.
qv_sdk::text::JsonObject update_status(const Call& call);

/// Asks the feed, and returns the new status.
awaitable<qv_sdk::text::JsonObject> check_updates(const Call& call);

// event_stream

/// Returns a response of server-sent events, which `write` sends.
http::Response event_stream(std::function<awaitable<void>(const http::Send& send)> write);

/// Sends the present state, and then every event, for as long as the client stays and keeps up. The stream of a client
/// that falls behind is closed, since it would miss events: it reconnects, and begins with the present state again.
http::Response stream_events(const Call& call, std::string locale);

// projects

awaitable<http::Response> list_projects(const Call& call, std::string locale);
awaitable<qv_sdk::text::JsonObject> get_project(const Call& call, std::string project_id, std::string locale);

/// Creates a project, at the end of the new-project wizard. The choices are remembered for the next project.
awaitable<qv_sdk::text::JsonObject> create_project(const Call& call, qv_sdk::text::JsonObject body, std::string locale);

/// Changes what the body names, all of it or nothing. If the body names a plug-in, the settings in it are for that one.
awaitable<qv_sdk::text::JsonObject> update_project(const Call& call, std::string project_id,
                                                   qv_sdk::text::JsonObject body, std::string locale);

awaitable<qv_sdk::text::JsonObject> mark_project_seen(const Call& call, std::string project_id, std::string locale);

/// Deletes the project, and with `files` what it has downloaded. Returns what became of the files, since some may be
/// impossible to remove.
awaitable<qv_sdk::text::JsonObject> delete_project(const Call& call, std::string project_id, bool files);

/// Returns the newest lines first. A negative `limit` means no limit.
awaitable<qv_sdk::text::JsonObject> project_journal(const Call& call, const std::string& project_id, std::int64_t limit,
                                                    const std::optional<std::string>& category, std::string locale);

// files

/// The query parameters that select and sort the files of a list. A request for one file's position in a list takes the
/// same ones.
struct ListQuery {
  static run::Selection bind(const RequestParameters& raw);
};

awaitable<http::Response> list_items(const Call& call, std::string project_id, run::Selection selection,
                                     std::optional<std::int64_t> since, std::int64_t offset, std::int64_t limit);
awaitable<qv_sdk::text::JsonObject> locate_item(const Call& call, std::string project_id, std::string key,
                                                run::Selection selection);

/// Returns what the source itself says of a file.
awaitable<qv_sdk::text::JsonObject> item_meta(const Call& call, std::string project_id, std::string key);

awaitable<qv_sdk::text::JsonObject> mark_items(const Call& call, std::string project_id, qv_sdk::text::JsonObject body);
awaitable<qv_sdk::text::JsonObject> discard_items(const Call& call, std::string project_id,
                                                  qv_sdk::text::JsonObject body);
awaitable<qv_sdk::text::JsonObject> rename_item(const Call& call, std::string project_id,
                                                qv_sdk::text::JsonObject body);

/// Sends a file. It is named by its item's key, never by a path.
awaitable<http::Response> project_file(const Call& call, std::string project_id, std::string key);

/// Returns the file's path, for a program on this machine.
awaitable<qv_sdk::text::JsonObject> project_file_where(const Call& call, std::string project_id, std::string key);

/// Sends a thumbnail, which is made if it is missing. If that takes long, the status is 202, and the thumbnail is there
/// for a later request.
awaitable<http::Response> project_thumb(const Call& call, std::string project_id, std::string item);

/// Makes one of the project's files its cover.
awaitable<qv_sdk::text::JsonObject> set_project_cover(const Call& call, std::string project_id,
                                                      qv_sdk::text::JsonObject body, std::string locale);
awaitable<http::Response> project_cover(const Call& call, std::string project_id);

// runs

/// Returns the run if it has begun, and otherwise status 202 with the project's position in the queue.
http::Response start_run(const Call& call, const std::string& project_id,
                         const std::optional<qv_sdk::text::JsonObject>& body, const std::string& locale);

/// Removes a waiting project from the queue. A run is stopped with `stop_run`.
http::Response leave_queue(const Call& call, const std::string& project_id);

/// Queues the projects that waited or ran when the core last ended.
qv_sdk::text::JsonObject accept_restore(const Call& call);
http::Response decline_restore(const Call& call);

/// Returns the runs that are going on.
qv_sdk::text::JsonObject list_runs(const Call& call, const std::string& locale);
qv_sdk::text::JsonObject get_run(const Call& call, const std::string& run_id, const std::string& locale);
qv_sdk::text::JsonObject stop_run(const Call& call, const std::string& run_id, const std::string& locale);

// These two carry messages between a run's plug-in and those who watch the run. The core doesn't read them.
http::Response watch_run(const Call& call, const std::string& run_id);
http::Response relay_to_run(const Call& call, const std::string& run_id, qv_sdk::text::JsonObject body);

// trash

/// Returns the deleted projects and the trash's limit, which tells an empty trash from one that is switched off.
qv_sdk::text::JsonObject list_trash(const Call& call);

awaitable<qv_sdk::text::JsonObject> restore_from_trash(const Call& call, std::string record_id, std::string locale);
http::Response forget_deleted(const Call& call, const std::string& record_id);
http::Response empty_trash(const Call& call);

// settings

/// Returns every owner's form with its values, since the dialog needs all of them to decide what it shows.
qv_sdk::text::JsonObject read_settings(const Call& call, std::string locale);

/// Saves the values that the body has. All others stay.
awaitable<qv_sdk::text::JsonObject> write_settings(const Call& call, std::string owner, qv_sdk::text::JsonObject body);

awaitable<qv_sdk::text::JsonObject> reset_setting(const Call& call, std::string owner, qv_sdk::text::JsonObject body);

// plugins

/// Returns the description of a plug-in that all responses share.
qv_sdk::text::JsonObject plugin_dict(const plugins::InstalledPlugin& plugin, std::string_view locale);

/// Returns the plug-ins as the core has last read them, and the folders that failed to load.
awaitable<qv_sdk::text::JsonObject> list_plugins(const Call& call, std::string locale);

/// Returns the open-source packages that a plug-in carries, with their licences.
awaitable<qv_sdk::text::JsonObject> plugin_notices(const Call& call, std::string plugin_id);

/// Reads the plug-ins again, for a person who has just installed one or a program that it lacked.
awaitable<qv_sdk::text::JsonObject> refresh_plugins(const Call& call, std::string locale);

/// Calls a tool that the plug-in offers to the interface. If the tool refuses, that is its result, and the request
/// succeeds.
awaitable<qv_sdk::text::JsonObject> call_plugin_tool(const Call& call, std::string plugin_id, std::string name,
                                                     std::optional<qv_sdk::text::JsonObject> body);

// catalog

/// Returns the state of the recipe catalogue as the core has last seen it.
awaitable<qv_sdk::text::JsonObject> catalog_status(const Call& call);

/// Returns the recipe of the catalogue that a project runs on, or an empty object if it runs on none.
awaitable<qv_sdk::text::JsonObject> project_catalog(const Call& call, std::string project_id);

/// Reports to the catalogue's makers that the project's recipe doesn't work.
awaitable<http::Response> signal_catalog(const Call& call, std::string project_id);

/// Asks the catalogue's makers for a recipe for a site.
awaitable<http::Response> request_recipe(const Call& call, qv_sdk::text::JsonObject body);

/// Returns once the recipe is in place.
awaitable<qv_sdk::text::JsonObject> catalog_install(const Call& call, qv_sdk::text::JsonObject body);

// mcp: where AI apps reach the core's tools, directly or through the bridge. Each request stands alone: there is no
// stream to open, and no session to end.

inline constexpr std::uint64_t MCP_BODY_LIMIT = 4UL * 1024 * 1024;

/// Handles one message of JSON-RPC, or a batch, whose messages are handled one after the other.
awaitable<http::Response> handle_mcp(const Call& call);

/// Refuses apps that try to open a stream or to end a session.
http::Response refuse_mcp(const Call& call);

// agent: what the interface shows of the AI agent, and what a person does about it there

/// Returns the command that an AI app must start to reach this core.
qv_sdk::text::JsonObject agent_connection(const Call& call);

/// Writes that command into the settings of the AI app that `client` names. The request decides nothing else.
awaitable<qv_sdk::text::JsonObject> connect_ai_app(const Call& call, std::string client);

qv_sdk::text::JsonObject agent_state(const Call& call);
awaitable<qv_sdk::text::JsonObject> stop_agent(const Call& call);
qv_sdk::text::JsonObject resume_agent(const Call& call);

awaitable<qv_sdk::text::JsonObject> agent_activity(const Call& call, std::optional<std::int64_t> since,
                                                   std::string locale, std::int64_t limit);
qv_sdk::text::JsonObject clear_agent_activity(const Call& call);

// questions: what a person asks while they begin a project, and plug-ins answer

/// Returns the sites on which a search can begin, in one list, whichever plug-in takes them.
awaitable<qv_sdk::text::JsonObject> list_searches(const Call& call, std::string locale);

/// Returns the plug-ins that claim an address, with what each says about it. None is ranked or left out: the person
/// decides.
awaitable<qv_sdk::text::JsonObject> detect(const Call& call, qv_sdk::text::JsonObject body, std::string locale);

/// Returns a plug-in's questions about one address, for the wizard and for the settings of an existing project.
awaitable<qv_sdk::text::JsonObject> ask_about(const Call& call, qv_sdk::text::JsonObject body, std::string locale);

// bookmarks

qv_sdk::text::JsonObject list_bookmarks(const Call& call);
qv_sdk::text::JsonObject add_bookmark(const Call& call, const qv_sdk::text::JsonObject& body);
qv_sdk::text::JsonObject edit_bookmark(const Call& call, std::int64_t id, const qv_sdk::text::JsonObject& body);
qv_sdk::text::JsonObject move_bookmark(const Call& call, std::int64_t id, const qv_sdk::text::JsonObject& body);

/// Returns what was removed and where it stood, so that a link can be put back.
qv_sdk::text::JsonObject remove_bookmark(const Call& call, std::int64_t id);

/// Sends the icon of the site that an address belongs to. A browser keeps it for a week.
http::Response bookmark_icon(const Call& call, const std::string& site);

/// Stores a site's icon, a picture in Base64. The caller has fetched it with the person's own cookies; the core never
/// asks the site itself.
qv_sdk::text::JsonObject keep_bookmark_icon(const Call& call, const qv_sdk::text::JsonObject& body);

// browsing

/// Returns the folders in `path`, or the roots if there is none.
awaitable<qv_sdk::text::JsonObject> browse_folder(const Call& call, std::optional<std::string> path);

awaitable<qv_sdk::text::JsonObject> create_directory(const Call& call, qv_sdk::text::JsonObject body);

}  // namespace qv_core::api
