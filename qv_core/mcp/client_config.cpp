#include "qv_core/mcp/client_config.hpp"

#include <fmt/core.h>

#include <chrono>
#include <functional>
#include <thread>

#include "qv_core/mcp/client_entries.hpp"
#include "qv_core/support/folders.hpp"
#include "qv_sdk/platform/environment.hpp"
#include "qv_sdk/platform/person.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::mcp {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using text::JsonArray;

constexpr std::string_view APP_NOT_FOUND = "APP_NOT_FOUND";
constexpr std::string_view CONFIG_UNREADABLE = "CONFIG_UNREADABLE";
constexpr std::string_view CONFIG_UNWRITABLE = "CONFIG_UNWRITABLE";

fs::path claude_desktop_folder(const Folders& folders, std::string_view platform) {
  if (platform == "macos") {
    return folders.home / "Library/Application Support/Claude";
  }
  if (platform != "windows") {
    return folders.home / ".config/Claude";
  }
  // An app that came as a package reads what it has in a folder of its own, and the usual one only after that.
  for (const fs::path& package : entries_of(folders.local / "Packages")) {
    const fs::path own = package / "LocalCache/Roaming/Claude";
    if (package.filename().string().starts_with("Claude_") && fs::is_directory(own)) {
      return own;
    }
  }
  return folders.roaming / "Claude";
}

fs::path claude_desktop_file(const Folders& folders, std::string_view platform) {
  const fs::path folder = claude_desktop_folder(folders, platform);
  if (!fs::is_directory(folder)) {  // the app makes it when it first starts
    throw ClientConfigError(APP_NOT_FOUND, "no " + folder.string());
  }
  return folder / "claude_desktop_config.json";
}

fs::path opencode_file(const Folders& folders) {
  const fs::path folder = folders.home / ".config/opencode";
  if (is_taken(folder / "opencode.jsonc")) {  // it has comments to lose, and would contradict a second file
    throw NotEditable(folder.string() + " keeps its settings in opencode.jsonc");
  }
  return folder / "opencode.json";
}

/// What the file holds, or nothing when there is none.
std::optional<std::string> read(const fs::path& file) {
  const auto status = qv_sdk::platform::status_of(file);
  if (!status) {
    return std::nullopt;
  }
  if (!status->is_regular) {
    throw NotEditable(fmt::format("cannot read {}: it is no file", file.string()));
  }
  return qv_sdk::read_file(file);
}

/// An earlier copy may be all that is left of what the person had, so its name isn't used again.
fs::path unused_backup_name(const fs::path& file) {
  const fs::path first = fs::path(file) += BACKUP_SUFFIX;
  fs::path name = first;
  for (int number = 2; is_taken(name); ++number) {
    name = fs::path(first) += fmt::format("-{}", number);
  }
  return name;
}

void create(const fs::path& file, std::string_view content) {
  qv_sdk::platform::create_private_folder(file.parent_path());
  qv_sdk::create_file(file, content);
}

/// Gives each of two files the other's name, on disks that can't do so in one step, such as NFS.
void exchange_by_links(const fs::path& staged, const fs::path& file) {
  const fs::path old = unused_backup_name(file);
  std::error_code error;
  fs::create_hard_link(file, old, error);
  if (!error) {
    fs::rename(staged, file, error);
  }
  if (error) {
    fs::remove(staged);
    throw fs::filesystem_error("cannot replace", file, error);
  }
  fs::rename(old, staged);
}

/// Puts `after` in the place of `before`, which gets the name that this answers with. Nothing when the app has written
/// to the file meanwhile: then that stays.
std::optional<fs::path> replace(const fs::path& file, std::string_view before, std::string_view after) {
  using qv_sdk::platform::exchange;
  fs::path backup = unused_backup_name(file);
  qv_sdk::create_file(backup, after, file);
  // So the old file itself is the copy, and keeps also what the app may still be writing to it.
  if (!exchange(backup, file)) {
    exchange_by_links(backup, file);
  }
  if (qv_sdk::read_file(backup) == before) {
    return backup;
  }
  if (!exchange(backup, file)) {
    fs::rename(backup, file);
  } else if (qv_sdk::read_file(backup) == after) {
    fs::remove(backup);
  }
  return std::nullopt;
}

using Change = std::function<std::string(std::string_view)>;

Added rewrite(const fs::path& file, const Change& change) {
  constexpr int ATTEMPTS = 5;                                 // the app may write to it at the same moment
  const fs::path target = qv_sdk::platform::real_path(file);  // a rename onto a link would cut it
  for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
    const std::optional<std::string> before = read(target);
    std::string_view text = before ? *before : std::string_view();
    text::take(text, "\ufeff");
    if (!text::is_utf8(text)) {
      throw NotEditable(file.string() + " is not UTF-8");
    }
    if (before && text::is_blank(text) && attempt + 1 < ATTEMPTS) {  // who writes a file mostly empties it first
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      continue;
    }
    const std::string after = change(text);
    if (before && after == text) {
      return {.file = file, .changed = false};
    }
    try {
      if (!before) {
        create(target, after);
        return {.file = file, .changed = true};
      }
      if (auto backup = replace(target, *before, after)) {
        return {.file = file, .changed = true, .backup = std::move(backup)};
      }
    } catch (const fs::filesystem_error& error) {
      if (error.code() != std::errc::file_exists) {
        throw ClientConfigError(CONFIG_UNWRITABLE,
                                fmt::format("cannot write {}: {}", target.string(), error.code().message()));
      }
    }
  }
  throw ClientConfigError(CONFIG_UNWRITABLE,
                          fmt::format("cannot write {}: its app keeps writing to it", target.string()));
}

Added edit(std::string_view client, const Command& command, const Folders& folders, std::string_view platform) {
  const JsonArray args = text::array_of(command.args);
  if (client == CLAUDE_DESKTOP) {
    return rewrite(claude_desktop_file(folders, platform), [&](std::string_view before) {
      return with_json_entry(before, "mcpServers", {{"command", command.command}, {"args", args}});
    });
  }
  if (client == CODEX) {
    return rewrite(folders.home / ".codex/config.toml",
                   [&](std::string_view before) { return with_toml_entry(before, command); });
  }
  if (client == OPENCODE) {
    JsonArray words{command.command};
    words.insert(words.end(), args.begin(), args.end());
    return rewrite(opencode_file(folders), [&](std::string_view before) {
      return with_json_entry(before, "mcp", {{"type", "local"}, {"command", words}, {"enabled", true}});
    });
  }
  throw std::invalid_argument("no settings file is known for " + text::quote(client));
}

}  // namespace

Folders Folders::here() {
  using qv_sdk::platform::environment_value;
  const fs::path stand_in = environment_value("QV_CLIENT_HOME");
  const fs::path home = stand_in.empty() ? qv_sdk::platform::home_folder() : stand_in;
  const auto folder = [&](const char* variable, const char* usual) {
    const fs::path named = stand_in.empty() ? environment_value(variable) : "";
    return named.empty() ? home / usual : named;
  };
  return {home, folder("APPDATA", "AppData/Roaming"), folder("LOCALAPPDATA", "AppData/Local")};
}

Added add_server(std::string_view client, const Command& command, const Folders& folders, std::string_view platform) {
  try {
    return edit(client, command, folders, platform);
  } catch (const NotEditable& error) {
    throw ClientConfigError(CONFIG_UNREADABLE, error.what());
  } catch (const fs::filesystem_error& error) {
    throw ClientConfigError(CONFIG_UNREADABLE,
                            fmt::format("cannot read {}: {}", error.path1().string(), error.code().message()));
  }
}

}  // namespace qv_core::mcp
