/*
 * Builds the table that connects each method and path of the API with its handler. For a request,
 * the router tries the lines from top to bottom and takes the first that matches, then the route
 * reads the body if it is declared, parses the parameters and calls the handler with the results.
 * The parameter objects hold no request data, so several routes can share one. Handlers are plain
 * functions or coroutines, and the route treats both alike.
 */
#include "qv_core/api/routes.hpp"

#include "qv_core/agent/activity.hpp"
#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/run/file_list.hpp"

namespace qv_core::api {

// A handler is thin: it calls a service and formats the result. The rules belong to the services, so that each is
// written once. What changes by itself is sent on the event stream. Clients request all else, and every row of a list.
Router build_router() {
  // Without "locale" in the query, handlers get "en". Each route copies the parameters it is
  // given, so these locals may end with the function. Their names are views of string literals,
  // which outlive the table.
  const Query<> locale{"locale", "en"};
  // The name has to equal the text between the braces in the path, because the segment is looked
  // up by it. For "/projects/7/file", the route stores "7" under "project", and this parameter
  // fetches it from there. An empty segment matches no route, so "/projects/" doesn't reach
  // `get_project`.
  const Path<> project{"project"};
  const Path<> run{"run"};
  const Path<> record{"record"};
  const Path<> owner{"owner"};
  // Unlike the other ids, this one is parsed as a number before the handler runs. A PATCH of
  // "/bookmarks/12" passes 12 on, while "/bookmarks/abc" still matches the route and is answered
  // with 422 rather than 404.
  const Path<std::int64_t> bookmark{"bookmark"};
  // The order of parameters has to be that of the handler's arguments after the call. `project`
  // and `locale` both give a std::string, so swapping them would compile and mix up the values.
  // The order of lines matters where patterns overlap: a GET of "/bookmarks/{bookmark}" above
  // "/bookmarks/icon" would take the requests for icons. A GET line also answers HEAD.
  // `with_status` affects only handlers that return JSON, as a finished http::Response keeps its
  // own status. Mark a route with `cancel_on_disconnect` only if its handler can be dropped at any
  // point where it waits.
  return {
      Route("GET", "/health", health),
      Route("GET", "/about", about_this_build),
      Route("GET", "/capabilities", capabilities),
      Route("GET", "/defaults", defaults),
      Route("GET", "/updates", update_status),
      Route("POST", "/updates/check", check_updates).cancel_on_disconnect(),

      Route("GET", "/events", stream_events, locale),

      Route("GET", "/projects", list_projects, locale),
      Route("POST", "/projects", create_project, Body(), locale).with_status(201),
      Route("GET", "/projects/{project}", get_project, project, locale),
      Route("PATCH", "/projects/{project}", update_project, project, Body(), locale),
      Route("DELETE", "/projects/{project}", delete_project, project, Query<bool>{"files", false}),

      Route("POST", "/projects/{project}/seen", mark_project_seen, project, locale),

      Route("GET", "/projects/{project}/items", list_items, project, ListQuery(), OptionalQuery<std::int64_t>{"since"},
            Query<std::int64_t>{"offset", 0}, Query<std::int64_t>{"limit", 200}),
      Route("GET", "/projects/{project}/items/locate", locate_item, project, Query<>{"key"}, ListQuery()),
      Route("GET", "/projects/{project}/items/meta", item_meta, project, Query<>{"item"}),
      Route("PATCH", "/projects/{project}/items", mark_items, project, Body()),
      Route("POST", "/projects/{project}/items/discard", discard_items, project, Body()),
      Route("POST", "/projects/{project}/items/rename", rename_item, project, Body()),
      Route("GET", "/projects/{project}/file", project_file, project, Query<>{"key"}),
      Route("GET", "/projects/{project}/file/where", project_file_where, project, Query<>{"key"}),

      Route("GET", "/projects/{project}/thumb", project_thumb, project, Query<>{"item"}).cancel_on_disconnect(),
      Route("POST", "/projects/{project}/cover", set_project_cover, project, Body(), locale),
      Route("GET", "/projects/{project}/cover", project_cover, project),

      Route("GET", "/projects/{project}/journal", project_journal, project, Query<std::int64_t>{"limit", 200},
            OptionalQuery<>{"category"}, locale),

      Route("POST", "/projects/{project}/run", start_run, project, OptionalBody(), locale),
      Route("DELETE", "/projects/{project}/queue", leave_queue, project),
      Route("POST", "/queue/restore", accept_restore),
      Route("DELETE", "/queue/restore", decline_restore),
      Route("GET", "/runs", list_runs, locale),
      Route("GET", "/runs/{run}", get_run, run, locale),
      Route("POST", "/runs/{run}/stop", stop_run, run, locale),
      Route("GET", "/runs/{run}/relay", watch_run, run),
      Route("POST", "/runs/{run}/relay", relay_to_run, run, Body()),

      Route("GET", "/trash", list_trash),
      Route("DELETE", "/trash", empty_trash),
      Route("POST", "/trash/{record}/restore", restore_from_trash, record, locale).with_status(201),
      Route("DELETE", "/trash/{record}", forget_deleted, record),

      Route("GET", "/settings", read_settings, locale),
      Route("PATCH", "/settings/{owner}", write_settings, owner, Body()),
      Route("POST", "/settings/{owner}/reset", reset_setting, owner, Body()),

      Route("GET", "/plugins", list_plugins, locale),
      Route("POST", "/plugins/refresh", refresh_plugins, locale),
      Route("GET", "/plugins/{plugin}/notices", plugin_notices, Path<>{"plugin"}),
      Route("POST", "/plugins/{plugin}/tools/{tool}", call_plugin_tool, Path<>{"plugin"}, Path<>{"tool"},
            OptionalBody()),

      Route("GET", "/catalog/status", catalog_status),
      Route("POST", "/catalog/request", request_recipe, Body()),
      Route("POST", "/catalog/install", catalog_install, Body()),
      Route("GET", "/projects/{project}/catalog", project_catalog, project).cancel_on_disconnect(),
      Route("POST", "/projects/{project}/catalog/signal", signal_catalog, project),

      Route("POST", "/mcp", handle_mcp),
      Route("GET", "/mcp", refuse_mcp),
      Route("DELETE", "/mcp", refuse_mcp),
      Route("GET", "/agent/connect", agent_connection),
      Route("POST", "/agent/connect/{client}", connect_ai_app, Path<>{"client"}),
      Route("GET", "/agent/state", agent_state),
      Route("POST", "/agent/stop", stop_agent),
      Route("POST", "/agent/resume", resume_agent),
      Route("GET", "/agent/activity", agent_activity, OptionalQuery<std::int64_t>{"since"}, locale,
            Query<std::int64_t>{"limit", agent::PAGE}),
      Route("DELETE", "/agent/activity", clear_agent_activity),

      Route("GET", "/searches", list_searches, locale).cancel_on_disconnect(),
      Route("POST", "/detect", detect, Body(), locale).cancel_on_disconnect(),
      Route("POST", "/ask-about", ask_about, Body(), locale).cancel_on_disconnect(),

      Route("GET", "/bookmarks", list_bookmarks),
      Route("POST", "/bookmarks", add_bookmark, Body()).with_status(201),
      Route("PATCH", "/bookmarks/{bookmark}", edit_bookmark, bookmark, Body()),
      Route("POST", "/bookmarks/{bookmark}/move", move_bookmark, bookmark, Body()),
      Route("DELETE", "/bookmarks/{bookmark}", remove_bookmark, bookmark),
      Route("GET", "/bookmarks/icon", bookmark_icon, Query<>{"site"}),
      Route("POST", "/bookmarks/icon", keep_bookmark_icon, Body()),

      Route("GET", "/browse", browse_folder, OptionalQuery<>{"path"}),
      Route("POST", "/browse/create", create_directory, Body()),
  };
}

}  // namespace qv_core::api
