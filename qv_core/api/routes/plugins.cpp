/*
 * Turns installed plug-ins into JSON, gives their licence notices, reloads them, and runs the
 * tools that they offer to the interface. The handlers take what they need from the services first
 * and hand it by value to a job on the thread pool, where the JSON is built and folders may be
 * made. plugin_dict gives the shared form of a plug-in; list_plugins adds the data folder to it.
 */
#include <fmt/core.h>

#include "qv_core/api/forms.hpp"
#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/api/services.hpp"
#include "qv_core/frozen.hpp"
#include "qv_core/http/response.hpp"
#include "qv_core/mcp/rpc.hpp"
#include "qv_core/plugins/notices.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"

namespace qv_core::api {
namespace {

using plugins::InstalledPlugin;
namespace text = qv_sdk::text;
using text::array_of;
using text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.api.routes");

JsonObject unmet_dict(const plugins::Unmet& unmet) {
  return {{"kind", unmet.predicate.kind}, {"detail", unmet.detail}, {"label", unmet.predicate.label}};
}

JsonObject broken_dict(const plugins::BrokenPlugin& broken) {
  return {{"directory", broken.directory.string()}, {"error", broken.error}};
}

JsonObject notice_dict(const plugins::Notice& notice) {
  return {{"name", notice.name}, {"version", notice.version}, {"licence", notice.licence}, {"text", notice.text}};
}

/// Returns the plug-in's data folder, and makes it if it is missing. Only logs if that fails: one folder mustn't cost
/// the list, without which no project can be created.
std::filesystem::path home_dir(const CorePaths& paths, std::string_view plugin_id) {
  try {
    return paths.home_dir(plugin_id);
  } catch (const std::filesystem::filesystem_error& error) {
    // A warning is the sole trace of the failure. Exceptions of other types still pass through and
    // fail the whole list.
    LOG.warning("plugin {} has no data folder: {}", plugin_id, error.what());
    // The path is returned although the folder may not exist, so a caller can't take it as proof
    // that the folder is there.
    return paths.plugin_data_dir() / plugin_id;
  }
}

}  // namespace

JsonObject plugin_dict(const InstalledPlugin& plugin, std::string_view locale) {
  const qv_sdk::Manifest& manifest = *plugin.manifest;
  // Holds references to the manifest and the locale, which is fine because array_of uses it before
  // this function returns.
  const auto translated = [&](const auto& section) { return section_dict(section, {&manifest.i18n, locale}); };
  return {
      {"id", manifest.id},
      {"name", manifest.display_name(locale)},
      {"description", manifest.display_description(locale)},
      {"version", manifest.version},
      {"protocol", manifest.protocol},
      {"compatible", plugin.compatible()},
      {"usable", plugin.usable()},
      {"addresses", array_of(manifest.addresses)},
      {"settings_schema", array_of(manifest.settings_schema, translated)},
      {"unmet", array_of(plugin.unmet, unmet_dict)},
  };
}

awaitable<JsonObject> list_plugins(const Call& call, std::string locale) {
  CoreServices& core = call.services;
  // This is no coroutine: its frame is gone before the job ends. So the job owns copies of the
  // paths, the plug-ins and the locale, and nothing in it may refer to a local or to the call.
  return core.pool.run([paths = core.paths, installed = core.plugins.installed(), broken = core.plugins.broken(),
                        locale = std::move(locale)] {
    const auto listed = [&](const InstalledPlugin& plugin) {
      JsonObject form = plugin_dict(plugin, locale);
      form.set("home_dir", home_dir(paths, plugin.id()).string());
      return form;
    };
    return JsonObject{{"plugins", array_of(installed, listed)}, {"broken", array_of(broken, broken_dict)}};
  });
}

awaitable<JsonObject> plugin_notices(const Call& call, std::string plugin_id) {
  const auto plugin = call.services.plugins.find(plugin_id);
  if (!plugin) {
    throw http::HttpError(404, "no such plugin");
  }
  // The folder of libraries and the archives are worked out here, before the job starts; the job
  // itself just reads the notices. The id is moved in after the lookup above, which still needed
  // it.
  co_return co_await call.services.pool.run([plugin_id = std::move(plugin_id),
                                             libs = plugin->manifest->directory / LIBS_DIR,
                                             overlays = call.services.engines.archives(*plugin->manifest)] {
    const auto packages = array_of(plugins::notices_for(libs, overlays), notice_dict);
    return JsonObject{{"plugin_id", plugin_id}, {"packages", packages}};
  });
}

awaitable<JsonObject> refresh_plugins(const Call& call, std::string locale) {
  CoreServices& core = call.services;
  co_await core.refresh_plugins();
  // installed() is called when the job is made, after the refresh has ended, so the answer has the
  // new set. Taken before the co_await, it would be the old one.
  co_return co_await core.pool.run([installed = core.plugins.installed(), locale = std::move(locale)] {
    return JsonObject{{"plugins", array_of(installed, [&](const auto& each) { return plugin_dict(each, locale); })}};
  });
}

awaitable<JsonObject> call_plugin_tool(const Call& call, std::string plugin_id, std::string name,
                                       std::optional<JsonObject> body) {
  agent::AgentService& agent = call.services.agent;
  // The lookup is limited to tools for the interface and to this plug-in. A tool of the same name
  // that another plug-in has, or that is meant for another audience, ends in the 404 below.
  const mcp::Tool tool = co_await agent.registry.find(name, mcp::Audience::UI, plugin_id);
  if (!tool) {
    throw http::HttpError(
        404, fmt::format("plugin {} has no tool {} for the interface", text::quote(plugin_id), text::quote(name)));
  }
  // Without a body, a null Json stands in for the arguments, so both cases go through the same
  // check.
  auto arguments = mcp::optional_object(body ? body->move_out("arguments") : text::Json());
  if (!arguments) {
    throw http::HttpError(400, "arguments must be an object");
  }
  // The call repeats the audience and the plug-in id of the lookup, so it is held to the same
  // limits. The name is moved here and not earlier, since the lookup and the 404 message read it.
  mcp::CallOutcome outcome = co_await agent.caller.call(std::move(name), *std::move(arguments),
                                                        {.audience = mcp::Audience::UI, .plugin_id = plugin_id});
  co_return std::move(outcome.structured);
}

}  // namespace qv_core::api
