#include "qv_core/mcp/client_config.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <thread>

#include "qv_core/mcp/toml.hpp"
#include "qv_core/support/folders.hpp"
#include "qv_sdk/platform/environment.hpp"
#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/platform/person.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::mcp {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using text::Json;
using text::JsonArray;
using text::JsonObject;

constexpr std::string_view APP_NOT_FOUND = "APP_NOT_FOUND";
constexpr std::string_view CONFIG_UNREADABLE = "CONFIG_UNREADABLE";
constexpr std::string_view CONFIG_UNWRITABLE = "CONFIG_UNWRITABLE";

/// Thrown for settings that can't be parsed, or can't be changed safely.
class NotEditable : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// These functions put the core's entry into the text of an AI app's settings. Everything else in there keeps its
// meaning. A text that already has the entry is returned unchanged.

/// Most dots in one line. A key can't span lines, so this limits how many parts it has, which the library doesn't.
constexpr std::ptrdiff_t MAX_DOTS = 500;

Json parse_json(std::string_view source) {
  constexpr text::JsonRules KEEP_ALL{.unique_names = true, .finite_numbers = true, .reals_as_written = true};
  try {
    return text::is_blank(source) ? JsonObject() : text::read_json(source, KEEP_ALL);
  } catch (const text::JsonError& error) {
    throw NotEditable(fmt::format("not JSON: {}", error.what()));
  }
}

std::string json_text(const Json& value, text::JsonFormat form) {
  try {
    return write_json(value, form);
  } catch (const text::JsonError& error) {
    throw NotEditable(error.what());
  }
}

toml::table parse_toml(std::string_view source) {
  for (const std::string_view line : text::split(source, "\n")) {
    if (std::ranges::count(line, '.') > MAX_DOTS) {
      throw NotEditable(fmt::format("not TOML: more than {} dots in a line", MAX_DOTS));
    }
  }
  try {
    return toml::parse(source);
  } catch (const toml::parse_error& error) {
    const toml::source_position& position = error.source().begin;
    throw NotEditable(
        fmt::format("not TOML: {} (line {}, column {})", error.description(), position.line, position.column));
  }
}

/// Returns the document with the command in the core's table. Throws NotEditable if the table can't be added.
toml::table with_command(toml::table document, const Command& command) {
  const auto find_or_add_table = [](toml::table& parent, std::string_view name, const char* message) {
    toml::table* const table = parent.insert(name, toml::table()).first->second.as_table();
    return table != nullptr ? table : throw NotEditable(message);
  };
  toml::table* const servers = find_or_add_table(document, "mcp_servers", "mcp_servers is not a list of servers");
  toml::table* const entry = find_or_add_table(*servers, SERVER, "the entry is not a table of its own");
  toml::array args;
  for (const std::string& arg : command.args) {
    args.push_back(arg);
  }
  entry->insert_or_assign("command", command.command);
  entry->insert_or_assign("args", std::move(args));
  return document;
}

/// Replaces the lines with keys in the table that has this header. Comments on lines of their own stay, since those
/// below the last key may belong to what follows. So do the table's subtables, such as the entry's environment.
std::string replace_keys(std::string_view source, std::string_view header, std::string_view keys) {
  std::string result;
  std::size_t insert_at = 0;  // where the new keys go: after the last old one, or below the header
  int headers = 0;
  bool is_inside = false;
  for (const std::string_view line : text::split(source, "\n")) {
    const std::string_view trimmed = text::trim(line);
    const bool is_header = trimmed == header;
    is_inside = is_header || (is_inside && !trimmed.starts_with('['));
    const bool is_key = is_inside && !is_header && !trimmed.empty() && !trimmed.starts_with('#');
    if (!is_key) {
      (result += line) += '\n';
    }
    if (is_header || is_key) {
      insert_at = result.size();
    }
    headers += is_header ? 1 : 0;
  }
  result.insert(insert_at, keys);
  result.pop_back();  // the line break after the last line, which the source lacks
  return headers == 1 ? result : throw NotEditable("the entry is not a table of its own");
}

std::string append_table(std::string_view source, std::string_view table) {
  const std::string_view before = text::trim_end(source, " \t\r\n");
  return fmt::format("{}{}{}", before, before.empty() ? "" : "\n\n", table);
}

/// Merges `entry` into what the document has for `SERVER` in its member `section`, where the person may have added
/// more. The layout is written anew.
std::string with_json_entry(std::string_view source, std::string_view section, const JsonObject& entry) {
  Json document = parse_json(source);
  auto* const members = document.get_if<JsonObject>();
  if (members != nullptr && !members->contains(section)) {
    members->set(section, JsonObject());
  }
  auto* const servers = members != nullptr ? members->find(section)->get_if<JsonObject>() : nullptr;
  if (servers == nullptr) {
    throw NotEditable(fmt::format("{} is not a list of servers", section));
  }
  auto merged = text::or_empty<JsonObject>((*servers)[SERVER]);
  merged.update(entry);
  if ((*servers)[SERVER] == Json(merged)) {
    return std::string(source);
  }
  servers->set(SERVER, std::move(merged));
  return json_text(document, text::INDENTED) + "\n";
}

/// Puts the command into the table of `SERVER` in "mcp_servers". Comments on lines of their own stay: the text itself
/// is edited, since no writer of TOML keeps comments. The result is parsed again, which rejects every form of an entry
/// that this can't edit.
std::string with_toml_entry(std::string_view source, const Command& command) {
  const toml::table before = parse_toml(source);
  const toml::table after = with_command(before, command);
  if (after == before) {
    return std::string(source);
  }
  const std::string header = fmt::format("[mcp_servers.{}]", SERVER);
  const std::string keys = fmt::format("command = {}\nargs = {}\n", json_text(command.command, text::SPACED),
                                       json_text(text::array_of(command.args), text::SPACED));
  std::string changed =
      before["mcp_servers"][SERVER] ? replace_keys(source, header, keys) : append_table(source, header + "\n" + keys);
  return parse_toml(changed) == after ? changed : throw NotEditable("the entry is not one this can edit");
}

// Where each app keeps its settings.

fs::path claude_desktop_folder(const Folders& folders, std::string_view platform) {
  if (platform == "macos") {
    return folders.home / "Library/Application Support/Claude";
  }
  if (platform != "windows") {
    return folders.home / ".config/Claude";
  }
  // An app that was installed as a package reads its own folder first, and the usual one only after that.
  for (const fs::path& package : entries_of(folders.local / "Packages")) {
    const fs::path package_folder = package / "LocalCache/Roaming/Claude";
    if (package.filename().string().starts_with("Claude_") && fs::is_directory(package_folder)) {
      return package_folder;
    }
  }
  return folders.roaming / "Claude";
}

fs::path claude_desktop_file(const Folders& folders, std::string_view platform) {
  const fs::path folder = claude_desktop_folder(folders, platform);
  if (!fs::is_directory(folder)) {  // the app creates it when it first starts
    throw ClientConfigError(APP_NOT_FOUND, "no " + folder.string());
  }
  return folder / "claude_desktop_config.json";
}

fs::path opencode_file(const Folders& folders) {
  const fs::path folder = folders.home / ".config/opencode";
  if (is_taken(folder / "opencode.jsonc")) {  // an edit would lose its comments, and a second file would contradict it
    throw NotEditable(folder.string() + " keeps its settings in opencode.jsonc");
  }
  return folder / "opencode.json";
}

/// Returns the file's content, or `std::nullopt` if there is no file.
std::optional<std::string> read_if_exists(const fs::path& file) {
  const auto status = qv_sdk::platform::status_of(file);
  if (!status) {
    return std::nullopt;
  }
  if (!status->is_regular) {
    throw NotEditable(fmt::format("cannot read {}: it is no file", file.string()));
  }
  return qv_sdk::read_file(file);
}

/// Returns a name that isn't in use. An earlier backup may be all that is left of the person's settings, so it stays.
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

/// Swaps the names of two files on disks that can't do so in one step, such as NFS.
void exchange_by_links(const fs::path& staged, const fs::path& file) {
  const fs::path backup = unused_backup_name(file);
  std::error_code error;
  fs::create_hard_link(file, backup, error);
  if (!error) {
    fs::rename(staged, file, error);
  }
  if (error) {
    fs::remove(staged);
    throw fs::filesystem_error("cannot replace", file, error);
  }
  fs::rename(backup, staged);
}

/// Replaces the file's content and returns the path of the backup, which is the old file. Returns `std::nullopt` if the
/// app has written to the file since `before` was read: then the app's version stays.
std::optional<fs::path> replace(const fs::path& file, std::string_view before, std::string_view after) {
  using qv_sdk::platform::exchange;
  fs::path backup = unused_backup_name(file);
  qv_sdk::create_file(backup, after, file);
  // The old file itself becomes the backup, so it also keeps what the app may still be writing to it.
  if (!exchange(backup, file)) {
    exchange_by_links(backup, file);
  }
  if (qv_sdk::read_file(backup) == before) {
    qv_sdk::platform::flush_name(file);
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
  const fs::path target = qv_sdk::platform::real_path(file);  // a rename onto a link would replace the link
  for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
    const std::optional<std::string> before = read_if_exists(target);
    std::string_view text = before ? *before : std::string_view();
    text::consume_prefix(text, "\ufeff");
    if (!text::is_utf8(text)) {
      throw NotEditable(file.string() + " is not UTF-8");
    }
    if (before && text::is_blank(text) && attempt + 1 < ATTEMPTS) {  // the app may be about to write it anew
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
    JsonArray command_line{command.command};
    command_line.insert(command_line.end(), args.begin(), args.end());
    return rewrite(opencode_file(folders), [&](std::string_view before) {
      return with_json_entry(before, "mcp", {{"type", "local"}, {"command", command_line}, {"enabled", true}});
    });
  }
  throw std::invalid_argument("no settings file is known for " + text::quote(client));
}

}  // namespace

Folders Folders::here() {
  using qv_sdk::platform::environment_value;
  const fs::path replacement = environment_value("QV_CLIENT_HOME");
  const fs::path home = replacement.empty() ? qv_sdk::platform::home_folder() : replacement;
  const auto folder = [&](const char* variable, const char* default_path) {
    const fs::path configured = replacement.empty() ? environment_value(variable) : "";
    return configured.empty() ? home / default_path : configured;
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
