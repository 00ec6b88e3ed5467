#pragma once

/// How whoever starts the core tells plug-ins of a browser.
namespace qv_sdk::browser {

inline constexpr const char* SOCKET_ENV = "QV_BROWSER_SOCKET";  ///< where the desktop shell offers its own
inline constexpr const char* HOME_ENV = "QV_BROWSER_HOST";      ///< the folder of a host that can be started

}  // namespace qv_sdk::browser
