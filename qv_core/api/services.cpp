#include "qv_core/api/services.hpp"

#include <mutex>

#include "qv_core/platform/environment.hpp"
#include "qv_core/plugins/home.hpp"
#include "qv_core/plugins/renamed.hpp"
#include "qv_core/settings/store.hpp"
#include "qv_core/storage/core_db.hpp"
#include "qv_core/thumbs/video_tools.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/closing.hpp"
#include "qv_sdk/messages.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::api {
namespace {

namespace text = qv_sdk::text;
using text::Json;
using text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.api.services");

constexpr int DEFAULT_MAX_RUNS = 2;

/// No client that presents a browser's handshake is linked into the program.
bool second_client_present() {
  static std::once_flag said;
  std::call_once(said, [] { LOG.info("the second HTTP client does not import; walled hosts stay unreachable"); });
  return false;
}

/// Workers inherit the environment, so this is what a plug-in will find.
bool browser_for_plugins() {
  return !text::is_blank(platform::environment_value("QV_BROWSER_SOCKET")) ||
         !text::is_blank(platform::environment_value("QV_BROWSER_HOST"));
}

/// What older versions left under other names is moved first, while nothing has it open.
plugins::PluginRegistry open_plugins(const CorePaths& paths, loop::Pool& pool, storage::Database& core_db) {
  plugins::move_state_folders(paths.projects_dir);
  plugins::move_editor_folders(paths);
  return {paths.plugins_dir, pool, [&core_db](const qv_sdk::Manifest& manifest) {
            return settings::in_force(core_db, qv_sdk::messages::plugin_address(manifest.id), manifest.global_fields());
          }};
}

awaitable<void> close_database(storage::Database& db) {
  db.close();
  co_return;
}

}  // namespace

CoreServices::CoreServices(loop::EventLoop& loop, const CoreContext& context)
    : paths(context.paths),
      token(context.token),
      port(context.port),
      spa_dir(context.spa_dir),
      pool(loop.pool()),
      core_db(storage::open_core_db(paths.install_dir)),
      plugins(open_plugins(paths, pool, core_db)),
      lifetime(core_db),
      background(loop.executor(), "background-work") {}

awaitable<void> CoreServices::close() {
  return loop::close_in_order({
      {"the background work", [this] { return loop::stop_background(background); }},
      {"the core database", [this] { return close_database(core_db); }},
  });
}

Json CoreServices::core_setting(std::string_view key, Json fallback) {
  Json value = settings::stored(core_db, settings::CORE, key);
  return value.is_null() ? std::move(fallback) : std::move(value);
}

DownloadsRoot CoreServices::downloads() { return downloads_root(paths, core_setting("downloads_dir", nullptr)); }

bool CoreServices::project_subfolders() { return is_true(core_setting("project_subfolders", true)); }

std::int64_t CoreServices::max_runs() { return core_setting("max_runs", DEFAULT_MAX_RUNS).as<std::int64_t>(); }

awaitable<JsonObject> CoreServices::capabilities() {
  const std::string ffmpeg = to_text(core_setting("ffmpeg_path", ""));
  const auto configured = ffmpeg.empty() ? std::nullopt : std::optional(text::to_path(ffmpeg));
  const auto video_tools = co_await pool.run([configured] { return thumbs::find_tools(configured); });
  co_return JsonObject{
      {"video_thumbnails", video_tools.has_value()},
      {"walled_hosts", second_client_present()},
      {"browser_wire", browser_for_plugins()},
  };
}

void CoreServices::announce(std::string_view project_id, std::string_view what) {
  events.publish(PROJECT_CHANGED, {{"project_id", project_id}, {"what", what}});
}

}  // namespace qv_core::api
