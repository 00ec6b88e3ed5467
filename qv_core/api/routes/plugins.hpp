#pragma once

#include "qv_core/api/router.hpp"
#include "qv_core/plugins/registry.hpp"

namespace qv_core::api {

/// The one form that every answer has a plug-in in.
qv_sdk::text::JsonObject plugin_dict(const plugins::InstalledPlugin& plugin, std::string_view locale);

/// The plug-ins as they were found at the start or at the last refresh, and the folders that did not load.
awaitable<qv_sdk::text::JsonObject> list_plugins(const Call& call, std::string locale);

/// The open-source packages that a plug-in carries, with their licences.
awaitable<qv_sdk::text::JsonObject> plugin_notices(const Call& call, std::string plugin_id);

/// For a person who has just put a plug-in or a missing program in its place.
awaitable<qv_sdk::text::JsonObject> refresh_plugins(const Call& call, std::string locale);

/// Calls a tool that the plug-in offers to the interface. A refusal is the tool's answer, and no failure of the
/// request.
awaitable<qv_sdk::text::JsonObject> call_plugin_tool(const Call& call, std::string plugin_id, std::string name,
                                                     std::optional<qv_sdk::text::JsonObject> body);

}  // namespace qv_core::api
