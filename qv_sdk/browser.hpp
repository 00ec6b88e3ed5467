#pragma once

/// Environment variables by which the program that starts the core offers plug-ins a browser.
namespace qv_sdk::browser {

inline constexpr const char* SOCKET_ENV = "QV_BROWSER_SOCKET";  ///< the socket of the desktop shell's own browser
inline constexpr const char* HOME_ENV = "QV_BROWSER_HOST";      ///< the folder of a browser host that can be started

}  // namespace qv_sdk::browser
