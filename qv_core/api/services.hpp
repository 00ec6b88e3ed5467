#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "qv_core/agent/service.hpp"
#include "qv_core/api/context.hpp"
#include "qv_core/bookmarks.hpp"
#include "qv_core/catalog/project_recipes.hpp"
#include "qv_core/disk_threads.hpp"
#include "qv_core/engines/updater.hpp"
#include "qv_core/events.hpp"
#include "qv_core/form_secrets.hpp"
#include "qv_core/lifetime.hpp"
#include "qv_core/messaging/methods.hpp"
#include "qv_core/paths.hpp"
#include "qv_core/plugins/registry.hpp"
#include "qv_core/projects.hpp"
#include "qv_core/questions/questions.hpp"
#include "qv_core/remembered.hpp"
#include "qv_core/run/deletions.hpp"
#include "qv_core/run/file_changes.hpp"
#include "qv_core/run/file_reservations.hpp"
#include "qv_core/run/manager.hpp"
#include "qv_core/run/run_settings.hpp"
#include "qv_core/run/thumb_outcomes.hpp"
#include "qv_core/settings/saver.hpp"
#include "qv_core/storage/database.hpp"
#include "qv_core/storage/flusher.hpp"
#include "qv_core/storage/reserved_space.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_core/thumbs/covers.hpp"
#include "qv_core/thumbs/queue.hpp"
#include "qv_core/trash.hpp"
#include "qv_core/updates/checker.hpp"
#include "qv_sdk/http/client.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "qv_sdk/text/json.hpp"

namespace qv_core::api {

/// Owns every long-lived object of the core. It is built once, before the first request, and belongs to the loop's
/// thread.
///
/// A new subsystem is a member, below those that it uses, and, if it runs anything, a step in `close`.
class CoreServices {
 public:
  /// Starts no task and no thread. Throws what its members throw, and then the core doesn't start.
  CoreServices(loop::EventLoop& loop, const CoreContext& context);

  /// Starts the subsystems, and takes up what the last launch of the core has left, such as half-done deletions.
  void start(const loop::Executor& executor);

  /// Ends the workers of plug-ins' tools. Called when the core is told to stop, so that no request goes on waiting for
  /// a tool.
  void stop_tools() { background.start(agent.workers.close()); }

  /// Stops everything in order, and closes the database last.
  awaitable<void> close();

  /// Waits until every change made so far is on the disk, and throws if that fails. It may take a second.
  awaitable<void> until_durable();

  // These read the settings at every call, so that a saved change applies at once.
  DownloadsRoot downloads() const;
  bool project_subfolders() const;
  std::optional<std::int64_t> trash_limit() const;  ///< `std::nullopt` if the person's choice can't be read

  /// Returns the project settings that a plug-in declares, or `std::nullopt` if it isn't installed.
  std::optional<std::vector<qv_sdk::SettingField>> settings_fields(std::string_view plugin_id) const;

  /// Reads the installed plug-ins again. Forgets what they have said about addresses and which tools they have, since
  /// any of them may have changed.
  awaitable<void> reload_plugins();

  /// Like `reload_plugins`, for a person who has added, changed or removed a plug-in. Also checks whether their engines
  /// need an update.
  awaitable<void> refresh_plugins();

  /// Downloads a picture as the cover of a project that was just created.
  awaitable<void> fetch_cover(std::string project_id, std::string url);

  /// Applies what a plug-in's form about an address says of secrets. `learn_form_for` then knows it.
  void learn_form(const std::string& plugin_id, const qv_sdk::AskAbout& form);

  /// Asks a project's plug-in for its form about the project's address, to learn which answers are secret.
  ///
  /// The form may depend on a password. But the plug-in may log in with that beside the project's run, and some sites
  /// end the first login then. So each plug-in gets only one question `with_secrets`. It also gets one without them,
  /// since an update may have made an answer secret that was open. That is left out if the form is known since the
  /// core's start, or if the plug-in may log in by the settings of the installation.
  awaitable<void> learn_form_for(Project project, bool with_secrets);

  /// Returns which optional features work on this machine.
  awaitable<qv_sdk::text::JsonObject> capabilities();

  /// Tells every interface that a project was "created", "updated", "deleted", "trashed" or "restored".
  void publish_change(std::string_view project_id, std::string_view what);

  const CorePaths paths;
  const std::uint16_t port;
  loop::ThreadPool& pool;
  DiskThreads disks;

  storage::ReservedSpace reserved_space;
  storage::Database core_db;
  storage::Flusher core_db_flusher;
  qv_sdk::Sealer sealer;
  plugins::PluginRegistry plugins;
  engines::EngineStore engines;
  Broadcaster events;
  settings::SettingsService settings;
  settings::SettingsSaver settings_saver;
  messaging::CommonMethods common_methods;  ///< what any worker may ask of the core

  qv_sdk::http::Client http;
  thumbs::DrawingPool drawing_pool;
  run::ThumbOutcomes thumb_outcomes;
  thumbs::ThumbQueue thumbs;
  thumbs::Covers covers;

  RememberedAnswers remembered_answers;
  RememberedSettings remembered_settings;
  DomainMemory domain_memory;
  ProjectRepository projects;
  FormSecrets form_secrets;
  TrashRepository trash;
  bookmarks::Bookmarks bookmarks;
  Lifetime lifetime;
  run::FileReservations file_reservations;
  run::RunManager runs;
  run::FileChanges files;
  run::Deletions deletions;
  questions::Questions questions;
  agent::AgentService agent;
  updates::UpdateChecker updates;
  engines::EngineUpdater engine_updates;
  catalog::CatalogUpdater catalog;
  catalog::Submitter submitter;
  catalog::ProjectRecipes project_recipes;
  loop::PeriodicTask maintenance;  ///< refills the reserved space after a full disk, and returns freed memory
  loop::TaskGroup background;      ///< owns the tasks that nobody waits for

 private:
  bool asks_nothing(std::string_view plugin_id) const;
  void adopt_core_settings();
  run::RunSettings run_settings() const { return run::settings_from(settings.store().all_for(settings::CORE).open); }
  engines::Manifests manifests() const;
  bool updates_by_itself() const { return is_true(core_setting(settings::ENGINE_UPDATE)); }
  awaitable<std::optional<thumbs::VideoTools>> video_tools() const;
  ipc::RpcHandler rpc_handler_for_tools(const std::string& plugin_id);
  qv_sdk::text::Json core_setting(std::string_view key) const { return settings.store().get(settings::CORE, key); }

  std::set<std::pair<std::string, bool>> asked_for_form_;  ///< ids of plug-ins, and whether with secrets
};

}  // namespace qv_core::api
