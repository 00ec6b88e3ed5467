/*
 * Builds the core's subsystems as members of one object, connects them, starts them and closes
 * them. Members are built in the order of their declaration, so one can use those above it, while
 * a callback may name one below, as it is called later. `start` sets the tasks going once
 * everything exists, and `close` stops them in an order that ends with the database. In between,
 * callbacks read the person's settings afresh, and a reload of plug-ins is passed on to the
 * settings, the questions and the agent.
 */
#include "qv_core/api/services.hpp"

#include <mutex>

#include "qv_core/api/strings.hpp"
#include "qv_core/engines/index.hpp"
#include "qv_core/isotime.hpp"
#include "qv_core/platform/environment.hpp"
#include "qv_core/plugins/home.hpp"
#include "qv_core/plugins/renamed.hpp"
#include "qv_core/run/file_counts.hpp"
#include "qv_core/settings/core_sections.hpp"
#include "qv_core/storage/core_db.hpp"
#include "qv_core/thumbs/videos.hpp"
#include "qv_sdk/browser.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/closing.hpp"
#include "qv_sdk/platform/memory.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::api {
namespace {

namespace text = qv_sdk::text;
using text::Json;
using text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.api.services");

constexpr ClockSeconds MAINTENANCE_INTERVAL{60.0};

/// Returns false: no HTTP client that presents a browser's handshake is linked into the program.
bool second_client_present() {
  // The flag is static, so the line is logged once per process, however often `capabilities` is
  // called.
  static std::once_flag logged;
  std::call_once(logged, [] { LOG.info("the second HTTP client does not import; walled hosts stay unreachable"); });
  return false;
}

/// These read the environment, since workers inherit it: a plug-in finds the same.
bool window_for_plugins() { return !text::is_blank(platform::environment_value(qv_sdk::browser::SOCKET_ENV)); }
// Either variable is enough. With only HOME_ENV set, this returns true while `window_for_plugins`
// returns false. A blank value counts as unset.
bool browser_for_plugins() {
  return window_for_plugins() || !text::is_blank(platform::environment_value(qv_sdk::browser::HOME_ENV));
}

/// First moves the folders that older versions of the core have left under other names, while nothing has them open.
plugins::PluginRegistry open_plugins(const CorePaths& paths, loop::ThreadPool& pool, storage::Database& core_db,
                                     qv_sdk::Sealer& sealer) {
  plugins::move_state_folders(paths.projects_dir);
  plugins::move_editor_folders(paths);
  // The callback refers to `core_db` and `sealer`, which CoreServices declares above `plugins`.
  // They are built before the registry and destroyed after it, so it can call this as long as it
  // lives.
  return {paths.plugins_dir, pool, [&](const qv_sdk::Manifest& manifest) {
            return settings::in_force(core_db, sealer, qv_sdk::messages::plugin_address(manifest.id),
                                      manifest.global_fields())
                .combined();
          }};
}

// Serves the constructor and `reload_plugins` alike, so `add_manifest` also gets manifests of
// plug-ins that the registry already knows.
void declare_settings_of(const plugins::PluginRegistry& plugins, settings::SettingsRegistry& registry) {
  for (const plugins::InstalledPlugin& plugin : plugins.installed()) {
    registry.add_manifest(*plugin.manifest);
  }
}

settings::SettingsRegistry all_settings(const CorePaths& paths, const plugins::PluginRegistry& plugins) {
  settings::SettingsRegistry registry = settings::built_in_registry(paths.downloads_dir.string());
  declare_settings_of(plugins, registry);
  return registry;
}

// Wraps the immediate `close` in a coroutine, since each step of `CoreServices::close` has to
// return something to await.
awaitable<void> close_database(storage::Database& db) {
  db.close();
  co_return;
}

}  // namespace

// The order of the members in the class decides the order of construction, not this list. Several
// callbacks and references here name members that don't exist yet, such as `background`,
// `questions` and `engine_updates`. That works only as long as no constructor calls such a
// callback or uses such a reference, and it is why tasks wait for `start`.
CoreServices::CoreServices(loop::EventLoop& loop, const CoreContext& context)
    : paths(context.paths),
      port(context.port),
      pool(loop.pool()),
      disks(loop.executor()),
      reserved_space(paths.install_dir),
      core_db(storage::open_core_db(paths.install_dir)),
      core_db_flusher(core_db, loop.executor(), pool, qv_sdk::system_clock()),
      sealer(context.key_file),
      plugins(open_plugins(paths, pool, core_db, sealer)),
      engines(
          paths.install_dir / engines::ENGINES_DIR,
          [this](std::function<void()> work) { background.start(pool.run(std::move(work))); },
          [this](const std::string& plugin_id) {
            // Both members are built after `engines`, so this may run only once the construction
            // is over.
            questions.forget_probes(plugin_id);
            engine_updates.wake();
          }),
      settings({core_db, sealer, all_settings(paths, plugins)}),
      settings_saver(settings, pool, disks, [this] { return downloads(); },
                     {.apply_core_settings = std::bind_front(&CoreServices::adopt_core_settings, this),
                      .notify_worker = [this](std::string_view address,
                                              const auto& change) { return runs.send_settings(address, change); },
                      .check_plugins = [this] { return reload_plugins(); }}),
      common_methods(settings),
      http(loop.executor()),
      drawing_pool(loop.executor(), qv_sdk::system_clock()),
      thumb_outcomes(pool, qv_sdk::system_clock(), events, background),
      thumbs({.executor = loop.executor(),
              .pool = pool,
              .disks = disks,
              .clock = qv_sdk::system_clock(),
              .drawing = drawing_pool,
              .video_tools = std::bind_front(&CoreServices::video_tools, this),
              .report = std::bind_front(&run::ThumbOutcomes::record, &thumb_outcomes)}),
      covers(drawing_pool, http, pool),
      remembered_answers(core_db, sealer, std::bind_front(&CoreServices::asks_nothing, this)),
      remembered_settings(core_db),
      domain_memory(core_db, remembered_answers, std::bind_front(&CoreServices::settings_fields, this)),
      projects(core_db, {core_db, sealer, remembered_answers, std::bind_front(&CoreServices::settings_fields, this)},
               paths, pool, disks,
               {.downloads = [this] { return downloads().in_force; },
                .subfolders = [this] { return project_subfolders(); },
                .on_changed = std::bind_front(&CoreServices::publish_change, this),
                .until_durable = std::bind_front(&CoreServices::until_durable, this),
                .before_drop = std::bind_front(&thumbs::ThumbQueue::release, &thumbs)}),
      form_secrets(core_db, sealer, settings.store(), remembered_answers,
                   std::bind_front(&CoreServices::settings_fields, this), projects),
      trash(core_db, projects, [this] { return trash_limit(); }),
      bookmarks(core_db, events),
      lifetime(core_db),
      runs(core_db, {loop.executor(), paths, pool, disks, qv_sdk::system_clock(), projects, file_reservations,
                     common_methods, engines, thumbs, covers, plugins, lifetime, events}),
      files({paths, pool, disks, projects, file_reservations, runs, events, reserved_space, thumbs, covers}),
      deletions({core_db, pool, projects, trash, runs, files, reserved_space,
                 std::bind_front(&CoreServices::until_durable, this)}),
      questions({paths, pool, plugins, settings, events, qv_sdk::system_clock(), engines}),
      agent({.core_db = core_db,
             .events = events,
             .paths = paths,
             .executor = loop.executor(),
             .pool = pool,
             .clock = qv_sdk::system_clock(),
             .plugins = plugins,
             .engines = engines,
             .rpc_for = std::bind_front(&CoreServices::rpc_handler_for_tools, this),
             .ask = std::bind_front(&questions::Questions::ask_candidates, &questions),
             .words = render,
             .window = window_for_plugins,
             .browser = browser_for_plugins,
             .language = [this] { return text_or_empty(core_setting(settings::LANGUAGE)); },
             .changed = std::bind_front(&questions::Questions::forget_probes, &questions),
             .journal = QV_DEVELOPMENT ? std::optional(paths.install_dir / mcp::JOURNAL_DIR) : std::nullopt}),
      updates({.ask = std::bind_front(&updates::UpdateClient::latest, updates::UpdateClient(http, updates::feed_url())),
               .enabled = [this] { return is_true(core_setting(settings::UPDATE_CHECK)); },
               .changed = [this] { events.publish(UPDATES_CHANGED, updates.status()); },
               .now = utc_now,
               .executor = loop.executor(),
               .clock = qv_sdk::system_clock()},
              updates::UpdateStateFile(paths.install_dir)),
      engine_updates({.store = engines,
                      .manifests = std::bind_front(&CoreServices::manifests, this),
                      .enabled = std::bind_front(&CoreServices::updates_by_itself, this),
                      .update = std::bind_front(engines::update_engine,
                                                engines::UpdateServices{engines, http, pool, engines::index_url()}),
                      .now = utc_now,
                      .executor = loop.executor(),
                      .clock = qv_sdk::system_clock()}),
      catalog({.local = std::make_shared<catalog::LocalCatalog>(paths.catalog_root(), context.catalog_keys),
               .sources = {.client = {http, catalog::catalog_url()},
                           .snapshot = paths.catalog_snapshot(),
                           .ask = std::bind_front(&agent::AgentService::call_in_own_worker, &agent),
                           .pool = pool},
               .enabled = std::bind_front(&CoreServices::updates_by_itself, this),
               .changed = std::bind_front(&questions::Questions::catalog_changed, &questions),
               .now = utc_now,
               .executor = loop.executor(),
               .clock = qv_sdk::system_clock()}),
      submitter(http, catalog::submit_url()),
      project_recipes({paths, projects, runs, agent.caller, catalog, submitter}),
      maintenance("the spare room and memory", qv_sdk::system_clock(),
                  [this]() -> awaitable<ClockSeconds> {
                    // Runs on the pool, since disk work would hold up the loop. The job gets a
                    // copy of `reserved_space`, so the pool's thread doesn't touch the members of
                    // this object, which belong to the loop's thread.
                    co_await pool.run([space = reserved_space] {
                      space.reserve();
                      qv_sdk::platform::give_back_freed_memory();
                    });
                    // Tells the periodic task how long to wait for its next pass, which is 60
                    // seconds.
                    co_return MAINTENANCE_INTERVAL;
                  }),
      background(loop.executor(), "background-work") {
  // The connections from here on are made in the body, since they lead from earlier members to
  // later ones: `common_methods` is built before `runs` and `catalog`. The coroutine takes its
  // parameters by value, because it still needs them after it has been suspended. It reaches
  // `this` through the lambda, so `common_methods` has to keep the lambda while a call is going
  // on. If the wait for the disk throws, the caller gets the error instead of the keys, although
  // the settings have been applied already.
  common_methods.writes_through([this](std::string owner, JsonObject values) -> awaitable<settings::Keys> {
    settings::Keys changed = co_await settings_saver.apply_settings(std::move(owner), std::move(values));
    co_await until_durable();  // a plug-in may have stored the only login that still works
    co_return changed;
  });
  // Workers and questions get copies of the same function, so an installation takes the same way
  // through `catalog` whoever asks for it.
  const auto install = [this](std::string plugin_id, std::string entry) {
    return catalog.install(std::move(plugin_id), std::move(entry));
  };
  common_methods.installs_through(install);
  questions.installs_through(install);
  // These are functions rather than values, so each call gives the state of that moment.
  events.provide([this] { return runs.live_events(); });
  events.provide([this] { return runs.queue_events(); });
  events.provide([this] { return agent.state.snapshot(); });
  events.on_join([this] { runs.note_interface_joined(); });
}

// The flusher goes first, because later steps may wait in `until_durable` for what they write, as
// the deletions do. The updaters come after `settle`, which has then dealt with the engines of the
// installed plug-ins.
void CoreServices::start(const loop::Executor& executor) {
  core_db_flusher.start();
  engines.settle(manifests(), paths.plugins_dir);
  // Gives `runs` the person's settings before the saved queue is opened, so that no run from it
  // begins under other ones.
  adopt_core_settings();
  runs.open_saved_queue();
  if (!updates::feed_url().empty()) {  // otherwise there is no feed to ask
    updates.start();
  }
  engine_updates.start();
  catalog.start();
  // These three may take long, so they go to `background` and `start` returns without waiting for
  // them. `close` stops that group well before it closes the database they use.
  background.start(form_secrets.apply_all());
  background.start(deletions.finish_interrupted());
  background.start(run::count_uncounted_projects(projects, pool, paths));
  maintenance.start(executor);
}

// Those that use others stop before them. The agent, the updaters and the background work go
// first, so that they give the runs nothing new. Maintenance has to end before the spare room is
// released, or its next pass would take the room again. The flusher closes before the database
// that it flushes. A new step belongs above the steps of whatever it uses. The steps hold `this`,
// so the object must outlive the wait.
awaitable<void> CoreServices::close() {
  return loop::close_in_order({
      {"the agent's side", [this] { return agent.close(); }},
      {"the checks for a newer version", [this] { return updates.stop(); }},
      {"the updates of engines", [this] { return engine_updates.stop(); }},
      {"the catalogue", [this] { return catalog.stop(); }},
      {"the background work", [this] { return loop::stop_background(background); }},
      {"the thumbnails", [this] { return thumbs.close(); }},
      {"the drawing of pictures", [this] { return drawing_pool.close(); }},
      {"the keeping of spare room and memory", [this] { return maintenance.stop(); }},
      {"the spare room", [this] { return pool.run([space = reserved_space] { space.release(); }); }},
      {"the runs", [this] { return runs.shutdown(); }},
      {"the work on people's disks", [this] { return disks.close(); }},
      {"the flushing of the core database", [this] { return core_db_flusher.close(); }},
      {"the core database", [this] { return close_database(core_db); }},
  });
}

// Needs both waits, since the queue of runs reports its saving apart from the database's flusher.
// If the first one throws, the second is not reached.
awaitable<void> CoreServices::until_durable() {
  co_await core_db_flusher.until_flushed();
  co_await runs.until_queue_saved();
}

DownloadsRoot CoreServices::downloads() const { return downloads_root(paths, core_setting(settings::DOWNLOADS_DIR)); }

// Subfolders are on until the person turns them off: a setting that was never stored is null and
// gives true, while a stored `false` gives false.
bool CoreServices::project_subfolders() const {
  const Json setting = core_setting(settings::PROJECT_SUBFOLDERS);
  return setting.is_null() || is_true(setting);
}

std::optional<std::int64_t> CoreServices::trash_limit() const {
  return to_integer(core_setting(settings::TRASH_LIMIT));
}

// An installed plug-in without project settings gives an empty list, which callers can tell from
// the `std::nullopt` of one that isn't installed.
std::optional<std::vector<qv_sdk::SettingField>> CoreServices::settings_fields(std::string_view plugin_id) const {
  const auto installed = plugins.find(plugin_id);
  return installed ? std::optional(installed->manifest->settings_fields()) : std::nullopt;
}

// Also returns false for a plug-in that isn't installed, so true means that its manifest was read
// and has no settings per address.
bool CoreServices::asks_nothing(std::string_view plugin_id) const {
  const auto installed = plugins.find(plugin_id);
  return installed && !installed->manifest->per_address_settings;
}

// The reload comes first, since the other steps work from the new list. If it throws, they are
// skipped, and the settings, probes and tools stay as they were.
awaitable<void> CoreServices::reload_plugins() {
  co_await plugins.reload();
  declare_settings_of(plugins, settings.store().registry());
  questions.forget_all_probes();
  agent.plugins_reloaded();
}

awaitable<void> CoreServices::refresh_plugins() {
  co_await reload_plugins();
  asked_for_form_.clear();  // since an update may have changed it
  // Has to follow the reload, since `manifests` reads the list that the reload has renewed.
  engines.settle(manifests(), paths.plugins_dir);
  engine_updates.wake();  // so that a new plug-in needn't wait a day for its engine
}

// Runs at the start and again through `settings_saver`. Both updaters are woken because their
// `enabled` callbacks read ENGINE_UPDATE: a person who switches it on needn't wait for their next
// turn.
void CoreServices::adopt_core_settings() {
  runs.retune(run_settings());
  engine_updates.wake();
  catalog.wake();
}

engines::Manifests CoreServices::manifests() const {
  engines::Manifests manifests;
  for (const plugins::InstalledPlugin& plugin : plugins.installed()) {
    manifests.push_back(plugin.manifest);
  }
  return manifests;
}

// Passes the plug-in's own address beside that of its tools. It is the one under which
// `open_plugins` looks up the installation's settings.
ipc::RpcHandler CoreServices::rpc_handler_for_tools(const std::string& plugin_id) {
  namespace messages = qv_sdk::messages;
  return common_methods.handler_for(messages::tools_address(plugin_id), messages::plugin_address(plugin_id));
}

// Takes the strings by value, since `project_id` is needed again after the download. Without a new
// cover, no interface is told of a change.
awaitable<void> CoreServices::fetch_cover(std::string project_id, std::string url) {
  if (co_await covers.fetch(paths.project_dir(project_id), std::move(url))) {
    publish_change(project_id, "updated");
  }
}

// Records the plug-in as asked without secrets. After this, `learn_form_for(project, false)`
// returns early, while `learn_form_for(project, true)` may still put its one question, since the
// pair {id, true} is a separate entry.
void CoreServices::learn_form(const std::string& plugin_id, const qv_sdk::AskAbout& form) {
  form_secrets.learn(plugin_id, form);
  if (!form.sections.empty()) {  // otherwise the plug-in may have failed
    asked_for_form_.emplace(plugin_id, false);
  }
}

awaitable<void> CoreServices::learn_form_for(Project project, bool with_secrets) {
  const auto plugin = plugins.find(project.plugin_id.value_or(""));
  if (!plugin || asks_nothing(plugin->id())) {
    co_return;
  }
  const bool has_login = std::ranges::any_of(plugin->manifest->global_fields(), &qv_sdk::SettingField::is_secret);
  // The pair is entered before the question is awaited, so a second call in the meantime finds it
  // and returns. A plug-in with a login that is asked without secrets leaves at the first
  // condition and enters nothing.
  if ((has_login && !with_secrets) || !asked_for_form_.emplace(plugin->id(), with_secrets).second) {
    co_return;
  }
  // Without secrets, the plug-in gets only the open answers. The sealed ones are left out rather
  // than sent blank.
  const auto known = [&](const auto& /*id*/, const settings::Values& answers) {
    return with_secrets ? answers.combined() : answers.open;
  };
  // `front` needs a project with at least one source.
  const auto plugin_form = co_await questions.ask_about(*plugin, project.sources.front(),
                                                        text::object_of(project.section_settings, known), false);
  // An answer to the question with secrets settles the other one too: if the form has sections,
  // `learn_form` adds {id, false} beside {id, true}.
  learn_form(plugin->id(), plugin_form);
}

// Reads the setting on the caller's thread and leaves only the search to the pool, whose job has
// its own copy of the path. An empty setting becomes `std::nullopt`, so `find_tools` is given no
// path to use.
awaitable<std::optional<thumbs::VideoTools>> CoreServices::video_tools() const {
  const std::string ffmpeg = optional_text(core_setting(settings::FFMPEG_PATH)).value_or("");
  const auto configured = ffmpeg.empty() ? std::nullopt : std::optional(text::to_path(ffmpeg));
  return pool.run([configured] { return thumbs::find_tools(configured); });
}

awaitable<JsonObject> CoreServices::capabilities() {
  co_return JsonObject{
      {"video_thumbnails", co_await thumbs.video_supported()},
      {"walled_hosts", second_client_present()},
      {"browser_wire", browser_for_plugins()},
  };
}

void CoreServices::publish_change(std::string_view project_id, std::string_view what) {
  events.publish(PROJECT_CHANGED, {{"project_id", project_id}, {"what", what}});
}

}  // namespace qv_core::api
