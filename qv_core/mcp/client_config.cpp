#include "qv_core/mcp/client_config.hpp"

#include <fmt/core.h>

#include <functional>
#include <mutex>

#include "qv_core/mcp/client_entries.hpp"
#include "qv_core/support/folders.hpp"
#include "qv_sdk/platform/environment.hpp"
#include "qv_sdk/platform/person.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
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

/// Answers with the name of the copy.
fs::path replace(const fs::path& file, std::string_view content) {
  const fs::perms permissions = fs::status(file).permissions();
  const fs::path backup = unused_backup_name(file);
  qv_sdk::create_file(backup, qv_sdk::read_file(file), permissions);
  try {
    fs::last_write_time(backup, fs::last_write_time(file));
    qv_sdk::replace_file(file, content, permissions);
  } catch (const fs::filesystem_error&) {  // or each further attempt would leave one more copy
    std::error_code lesser;
    fs::remove(backup, lesser);
    throw;
  }
  return backup;
}

using Change = std::function<std::string(std::string_view)>;

Added rewrite(const fs::path& file, const Change& change) {
  const fs::path target = qv_sdk::platform::real_path(file);  // a rename onto a link would cut it
  const std::optional<std::string> bytes = read(target);
  std::string_view before = bytes ? *bytes : std::string_view();
  text::take(before, "\ufeff");
  if (!text::is_utf8(before)) {
    throw NotEditable(file.string() + " is not UTF-8");
  }
  const std::string after = change(before);
  if (bytes && after == before) {
    return {.file = file, .changed = false};
  }
  try {
    if (bytes) {
      return {.file = file, .changed = true, .backup = replace(target, after)};
    }
    create(target, after);
    return {.file = file, .changed = true};
  } catch (const fs::filesystem_error& error) {
    throw ClientConfigError(CONFIG_UNWRITABLE,
                            fmt::format("cannot write {}: {}", target.string(), error.code().message()));
  }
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
  static std::mutex one_at_a_time;  // two for one file would write to the same staging file
  const std::scoped_lock lock(one_at_a_time);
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
