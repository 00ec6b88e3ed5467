#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_core/mcp/connect.hpp"

/// Puts the core's entry into the settings file of an AI app. That file is somebody else's and may hold keys. So
/// everything else in it stays, except comments beside the entry's own values; the old file is kept as a backup; and
/// nobody gains access to either.
namespace qv_core::mcp {

/// Appended to a file's name for its backup. Further backups also get a number.
inline constexpr std::string_view BACKUP_SUFFIX = ".before-quivane";

inline constexpr std::string_view CLAUDE_DESKTOP = "claude-desktop";
inline constexpr std::string_view CODEX = "codex";
inline constexpr std::string_view OPENCODE = "opencode";
inline constexpr std::array CLIENTS{CLAUDE_DESKTOP, CODEX, OPENCODE};

/// Where a person's apps keep their settings.
struct Folders {
  std::filesystem::path home;
  std::filesystem::path roaming;  ///< used on Windows only, like `local`
  std::filesystem::path local;

  /// Returns the folders of the person whom the core works for. If QV_CLIENT_HOME names a folder, that stands in for
  /// all of them, so that no test or demonstration touches the real ones.
  static Folders here();
};

struct Added {
  std::filesystem::path file;                     ///< the path that the app uses, which may be a link
  bool changed;                                   ///< false if the entry was there already
  std::optional<std::filesystem::path> backup{};  ///< the old file, if it was replaced
};

/// Thrown if the entry can't be added. The app's settings are unchanged.
class ClientConfigError : public std::runtime_error {
 public:
  /// `code` must be a string literal, since it isn't copied.
  ClientConfigError(std::string_view code, const std::string& message) : std::runtime_error(message), code_(code) {}

  /// "APP_NOT_FOUND", "CONFIG_UNREADABLE" or "CONFIG_UNWRITABLE". The interface has a text for each.
  std::string_view code() const { return code_; }

 private:
  std::string_view code_;
};

/// Adds the core's entry to the settings of `client`, one of `CLIENTS`. `platform` is "windows", "macos" or "linux".
/// Blocks on the disk, and isn't thread-safe. Throws ClientConfigError.
Added add_server(std::string_view client, const Command& command, const Folders& folders, std::string_view platform);

}  // namespace qv_core::mcp
