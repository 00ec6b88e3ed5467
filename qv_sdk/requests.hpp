#pragma once

#include <string_view>

#include "qv_sdk/support/real_time.hpp"

namespace qv_sdk {

/// How long a worker waits for the core's reply by default.
inline constexpr RealSeconds DEFAULT_RPC_TIMEOUT{30.0};

}  // namespace qv_sdk

/// The methods by which a worker asks the core for something.
///
/// After an update, the worker may be newer than the core. So the names and their parameters stay as they are, and a
/// worker copes with a core that refuses a new one.
namespace qv_sdk::requests {

// Any worker may call these.
inline constexpr std::string_view SETTINGS_GET = "settings.get";
inline constexpr std::string_view SETTINGS_PUT = "settings.put";
inline constexpr std::string_view CATALOG_INSTALL = "catalog.install";

// Only the worker of a run may call these.
inline constexpr std::string_view ITEMS_QUERY = "items.query";
inline constexpr std::string_view ITEMS_SKIP = "items.skip";
inline constexpr std::string_view ITEMS_RESERVE_NAME = "items.reserve_name";
inline constexpr std::string_view ITEMS_CANCEL = "items.cancel";
inline constexpr std::string_view ITEMS_DELETE = "items.delete";
inline constexpr std::string_view PROJECT_DESCRIBE = "project.describe";
inline constexpr std::string_view PROJECT_DESTINATION = "project.destination";

}  // namespace qv_sdk::requests
