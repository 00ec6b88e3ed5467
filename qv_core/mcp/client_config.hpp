#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_core/mcp/connect.hpp"

/// Puts the core's entry into the settings file of an AI app. That file is somebody else's and may hold keys: all else
/// in it stays, but for comments beside the entry's own values, the old file is kept beside it, and nobody gets to read
/// more than before.
namespace qv_core::mcp {

/// Ends the name of the copy that is taken before an edit.
inline constexpr std::string_view BACKUP_SUFFIX = ".before-quivane";

inline constexpr std::string_view CLAUDE_DESKTOP = "claude-desktop";
inline constexpr std::string_view CODEX = "codex";
inline constexpr std::string_view OPENCODE = "opencode";
inline constexpr std::array CLIENTS{CLAUDE_DESKTOP, CODEX, OPENCODE};

/// Where a person's apps keep their settings.
struct Folders {
  std::filesystem::path home;
  std::filesystem::path roaming;  ///< for Windows alone, and so is `local`
  std::filesystem::path local;

  /// Those of the person whom the core works for. The variable QV_CLIENT_HOME names a folder that stands in for them
  /// all, so that no test or demonstration touches the real ones.
  static Folders here();
};

struct Added {
  std::filesystem::path file;                     ///< as the app knows it, which may be a link
  bool changed;                                   ///< whether the entry wasn't there yet
  std::optional<std::filesystem::path> backup{};  ///< the copy of what was there
};

/// The app's settings are as they were.
class ClientConfigError : public std::runtime_error {
 public:
  /// `code` is a literal.
  ClientConfigError(std::string_view code, const std::string& message) : std::runtime_error(message), code_(code) {}

  /// "APP_NOT_FOUND", "CONFIG_UNREADABLE" or "CONFIG_UNWRITABLE", for each of which the interface has its own words.
  std::string_view code() const { return code_; }

 private:
  std::string_view code_;
};

/// Waits for the disk. To be called once at a time. `client` is one of `CLIENTS`, and `platform` "windows", "macos" or
/// "linux". Throws ClientConfigError.
Added add_server(std::string_view client, const Command& command, const Folders& folders, std::string_view platform);

}  // namespace qv_core::mcp
