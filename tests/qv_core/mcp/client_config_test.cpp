/*
 * Exercises add_server on settings files in a temporary home: which file is chosen for an app and
 * a platform, how the server's entry gets into existing JSON or TOML text, and what happens to
 * links, permissions, backups and failed writes. The format tests go through edit_settings, which
 * writes the old text, adds the entry and returns either the new text or the error, so a table of
 * before and after strings covers both outcomes. The other tests call add directly and inspect the
 * folder afterwards. The last test needs no fixture and checks how environment variables choose
 * the folders.
 */
#include "qv_core/mcp/client_config.hpp"

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <cstdlib>

#include "qv_core/support/folders.hpp"
#include "qv_sdk/platform/person.hpp"
#include "qv_sdk/platform/process.hpp"
#include "qv_sdk/support/files.hpp"
#include "tests/refusal.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_core::mcp {
namespace {

namespace fs = std::filesystem;
using fs::perms;
using testing::ElementsAre;
using testing::HasSubstr;

// The space, the quotes, the backslash and the non-ASCII letter make the expected texts show the
// escaping: quotes and backslashes gain a backslash, while é is written as itself.
const Command COMMAND{"/opt/é \"q\"/qv-core", {"--mcp", "C:\\dir"}};
constexpr perms OWNER_ONLY = perms::owner_read | perms::owner_write;

class ClientConfig : public testing::Test {
 protected:
  // The platform is an argument rather than the host's own, so one host can check the paths of all
  // three systems.
  Added add(std::string_view client, std::string_view platform = "linux") const {
    return add_server(client, COMMAND, folders_, platform);
  }

  /// Returns what becomes of an app's settings: the new text, or the code and the message of the error.
  std::string edit_settings(std::string_view client, const fs::path& file, const std::string& before) const {
    const fs::path path = home_.write(file, before);
    try {
      const Added added = add(client);
      EXPECT_EQ(added.file, path);
      // The changed flag must agree with the bytes on disk, so an edit that leaves the text alone
      // cannot report a change, nor the reverse.
      EXPECT_EQ(added.changed, qv_sdk::read_file(path) != before);
      // After a change the backup must hold the old text. Without one, before is compared with
      // itself, so value() is not called on a backup that may be empty.
      EXPECT_EQ(added.changed ? qv_sdk::read_file(added.backup.value()) : before, before);
      return qv_sdk::read_file(path);
    } catch (const ClientConfigError& error) {
      // A refused edit must leave the file byte for byte as it was.
      EXPECT_EQ(qv_sdk::read_file(path), before);
      return fmt::format("{}: {}", error.code(), error.what());
    }
  }

  /// Returns the names of a folder's entries.
  std::vector<std::string> names(const fs::path& folder) const {
    std::vector<std::string> names;
    for (const fs::path& entry : entries_of(home_.path() / folder)) {
      names.push_back(entry.filename());
    }
    return names;
  }

  // Must stay declared before folders_, whose initializer calls home_.path(); members are
  // initialized in the order of their declaration.
  TemporaryFolder home_;
  Folders folders_{home_.path(), home_.path() / "roaming", home_.path() / "local"};
};

TEST_F(ClientConfig, JsonEntryAddedOrUpdated) {
  const std::string added = R"({
  "mcpServers": {
    "quivane": {
      "command": "/opt/é \"q\"/qv-core",
      "args": [
        "--mcp",
        "C:\\dir"
      ]
    }
  }
}
)";
  const std::string cases[][2] = {
      {"", added},
      {" \n", added},
      {"\ufeff{}", added},
      {R"({"mcpServers":{"quivane":{"args":["--mcp","C:\\dir"],"env":{},"command":"/opt/\u00e9 \"q\"/qv-core"}}})",
       "="},
      {R"({"n": [1.00000000000000000001, 1e400, 1.0, 123456789012345678901234567890, {}],
           "mcpServers": {"quivane": {"env": {"K": "ü"}, "command": "old"}, "z": null}, "a": "\u001f/"})",
       R"({
  "n": [
    1.00000000000000000001,
    1e400,
    1.0,
    123456789012345678901234567890,
    {}
  ],
  "mcpServers": {
    "quivane": {
      "env": {
        "K": "ü"
      },
      "command": "/opt/é \"q\"/qv-core",
      "args": [
        "--mcp",
        "C:\\dir"
      ]
    },
    "z": null
  },
  "a": "\u001f/"
}
)"},
      {R"({"mcpServers": {"quivane": "gone"}})", added},
      {"[]", "CONFIG_UNREADABLE: mcpServers is not a list of servers"},
      {R"({"mcpServers": []})", "CONFIG_UNREADABLE: mcpServers is not a list of servers"},
      {"{} // mine", "CONFIG_UNREADABLE: not JSON: Extra data: line 1 column 4 (char 3)"},
      {R"({"a": 1, "a": 2})", "CONFIG_UNREADABLE: not JSON: the key 'a' twice"},
      {R"({"a": NaN})", "CONFIG_UNREADABLE: not JSON: NaN is not JSON"},
      {R"({"a": "\ud800"})", "CONFIG_UNREADABLE: a text holds the lone surrogate '\\ud800', which UTF-8 lacks"},
      {"{\"a\": \"\xe9\"}",
       "CONFIG_UNREADABLE: " + (home_.path() / ".config/Claude/claude_desktop_config.json is not UTF-8").string()},
  };
  for (const auto& [before, after] : cases) {
    EXPECT_EQ(edit_settings(CLAUDE_DESKTOP, ".config/Claude/claude_desktop_config.json", before),
              after == "=" ? before : after);
  }
}

TEST_F(ClientConfig, TomlTableAddedOrUpdated) {
  const std::string header = "[mcp_servers.quivane]\n";
  const std::string keys = R"(command = "/opt/é \"q\"/qv-core"
args = ["--mcp", "C:\\dir"]
)";
  const std::string table = header + keys;
  // Expected when the entry needs a change but is written as a dotted key, a plain value or an
  // array of tables, or when its header line also occurs inside a multi-line string.
  const std::string no_table = "CONFIG_UNREADABLE: the entry is not a table of its own";
  // Holds values that a parse and rewrite could alter, and a header look-alike inside a multi-line
  // string. The new table must be appended with the text before it untouched.
  const std::string all_kinds = R"(# mine
a = [nan, -inf, 0x7fffffffffffffff, 1979-05-27T07:32:00.5-07:00, 1979-05-27, 07:32:00, [{b.c = 1}]]
[[d]]
[[d.e]]
f = """
[mcp_servers.other]""" # too
g = """\
  é"""

)";
  // The new keys take the place of the last old one: comments on lines of their own survive, even
  // "# 4" inside the args array, while "# 2" goes with the command it follows. New lines end in \n
  // even in a file with \r\n, and a missing final line break stays missing. An inline table passes
  // if it already matches, since nothing has to be edited, and so does an extra key such as more,
  // whereas timeout beside an outdated command is refused. "mcp_servers = {}" is valid alone, but
  // TOML forbids extending an inline table with a later header.
  const std::string cases[][2] = {
      {"", table},
      {" \r\n", table},
      {"# mine\n\n\n", "# mine\n\n" + table},
      {all_kinds, all_kinds + table},
      {"[mcp_servers.quivane]\nargs = ['--mcp', 'C:\\dir']\nmore = 1\ncommand = '/opt/é \"q\"/qv-core' # mine", "="},
      {"mcp_servers.quivane = {command = '/opt/é \"q\"/qv-core', args = ['--mcp', 'C:\\dir']}", "="},
      {"a = 1\r\n \t[mcp_servers.quivane]\r\ncommand = 'old'\r\n# old\r\n\r\n  [mcp_servers.quivane.env] # mine\r\nK = "
       "'v'",
       "a = 1\r\n \t[mcp_servers.quivane]\r\n" + keys + "# old\r\n\r\n  [mcp_servers.quivane.env] # mine\r\nK = 'v'"},
      {header + "# 1\ncommand = 'old' # 2\n# 3\nargs = [\n  # 4\n  'old',\n]\n\n# 5\n[next]\n",
       header + "# 1\n# 3\n  # 4\n" + keys + "\n# 5\n[next]\n"},
      {header + "command = 'old'\n# the end", header + keys + "# the end"},
      {"# mine\n[mcp_servers.quivane]", "# mine\n" + table.substr(0, table.size() - 1)},
      {"[mcp_servers.quivane]\ncommand = 'old'\ntimeout = 9\n",
       "CONFIG_UNREADABLE: the entry is not one this can edit"},
      {"[mcp_servers]\nquivane.command = 'old'", no_table},
      {"[mcp_servers]\nquivane = 'old'", no_table},
      {"[[mcp_servers.quivane]]", no_table},
      {"a = '''\n[mcp_servers.quivane]\n'''\n[mcp_servers.quivane]\n", no_table},
      {"mcp_servers = 1", "CONFIG_UNREADABLE: mcp_servers is not a list of servers"},
      {"a = 1\na = 2", "CONFIG_UNREADABLE: not TOML: "},
      {"mcp_servers = {}", "CONFIG_UNREADABLE: not TOML: "},
      {"a = " + std::string(1'000'000, '['), "CONFIG_UNREADABLE: not TOML: "},
      {"é = 1", "CONFIG_UNREADABLE: not TOML: "},
      {"[é]", "CONFIG_UNREADABLE: not TOML: "},
  };
  for (const auto& [before, after] : cases) {
    const std::string result = edit_settings(CODEX, ".codex/config.toml", before);
    // An expected text ending in ": " is compared as a prefix, because the parser's own wording
    // follows it.
    EXPECT_EQ(after.ends_with(": ") ? result.substr(0, after.size()) : result, after == "=" ? before : after);
  }

  // A dotted key of 1,000,001 parts, like the million open brackets above, must end in an error
  // and not exhaust the stack.
  std::string endless = "a";
  for (int i = 0; i < 1'000'000; ++i) {
    endless += ".a";
  }
  EXPECT_THAT(edit_settings(CODEX, ".codex/config.toml", endless + " = 1"), HasSubstr("not TOML"));
}

TEST_F(ClientConfig, FileOfEachAppAndSystem) {
  const auto missing = [&](std::string_view platform) {
    return refusal<ClientConfigError>([&] { add(CLAUDE_DESKTOP, platform); });
  };
  const auto in_home = [&](const char* path) { return home_.path() / path; };
  // For this app a missing settings folder is an error that names the folder; it is not created.
  EXPECT_EQ(missing("linux"), "no " + in_home(".config/Claude").string());
  EXPECT_EQ(missing("macos"), "no " + in_home("Library/Application Support/Claude").string());
  EXPECT_EQ(missing("windows"), "no " + in_home("roaming/Claude").string());

  fs::create_directories(in_home("roaming/Claude"));
  EXPECT_EQ(add(CLAUDE_DESKTOP, "windows").file, in_home("roaming/Claude/claude_desktop_config.json"));
  // Created with b before a, so picking Claude_a cannot come from creation order. Other_a has the
  // same inner folders but the wrong prefix.
  for (const char* package : {"Claude_b", "Claude_a", "Other_a"}) {
    fs::create_directories(in_home("local/Packages") / package / "LocalCache/Roaming/Claude");
  }
  // Sorts before Claude_a but lacks the inner settings folder, so it must be passed over. The
  // package folder also wins over roaming/Claude, which still exists.
  fs::create_directories(in_home("local/Packages/Claude_0"));
  EXPECT_EQ(add(CLAUDE_DESKTOP, "windows").file,
            in_home("local/Packages/Claude_a/LocalCache/Roaming/Claude/claude_desktop_config.json"));

  // Unlike the app above, this one needs no folder beforehand: the file is created, and with no
  // old text there is no backup.
  const Added opencode = add(OPENCODE);
  EXPECT_EQ(opencode.file, in_home(".config/opencode/opencode.json"));
  EXPECT_EQ(opencode.backup, std::nullopt);
  EXPECT_EQ(qv_sdk::read_file(opencode.file), R"({
  "mcp": {
    "quivane": {
      "type": "local",
      "command": [
        "/opt/é \"q\"/qv-core",
        "--mcp",
        "C:\\dir"
      ],
      "enabled": true
    }
  }
}
)");
  // The mere presence of the .jsonc file leads to a refusal, although opencode.json exists from
  // the step before.
  home_.write(".config/opencode/opencode.jsonc", "");
  EXPECT_EQ(refusal<ClientConfigError>([&] { add(OPENCODE); }),
            in_home(".config/opencode").string() + " keeps its settings in opencode.jsonc");

  EXPECT_EQ(refusal<std::invalid_argument>([&] { add("vim"); }), "no settings file is known for 'vim'");
}

TEST_F(ClientConfig, LinksPermissionsAndBackupsKept) {
  const fs::path real = home_.write("dotfiles/codex.toml", "a = 1");
  const fs::path link = home_.path() / ".codex/config.toml";
  fs::create_directory(link.parent_path());
  // The relative target is resolved from the link's own folder, .codex, not from the working
  // directory.
  fs::create_symlink("../dotfiles/codex.toml", link);
  // An old time tells a backup that keeps the original's time from one stamped when it was made.
  const auto last_year = fs::last_write_time(real) - std::chrono::years(1);
  // Neither mode lets the owner write, yet the edit must succeed and leave both the file and its
  // backup with that mode.
  for (const perms permissions : {perms::owner_read, perms::owner_read | perms::group_read}) {
    // Clears away the edited, read-only file of the previous round, so both rounds start from the
    // same text.
    fs::remove(real);
    home_.write("dotfiles/codex.toml", "a = 1");
    fs::last_write_time(real, last_year);
    fs::permissions(real, permissions);
    const Added added = add(CODEX);
    EXPECT_EQ(added.file, link);
    EXPECT_TRUE(fs::is_symlink(link));
    EXPECT_EQ(fs::status(real).permissions(), permissions);
    EXPECT_EQ(fs::status(*added.backup).permissions(), permissions);
    EXPECT_EQ(fs::last_write_time(*added.backup), last_year);
  }
  // The second round must number its backup rather than overwrite the first.
  EXPECT_THAT(names("dotfiles"), ElementsAre("codex.toml", "codex.toml.before-quivane", "codex.toml.before-quivane-2"));

  // Leaves the link dangling. The edit must create the target behind it, without a backup and open
  // to the owner alone.
  fs::remove(real);
  EXPECT_EQ(add(CODEX).backup, std::nullopt);
  EXPECT_EQ(fs::status(real).permissions(), OWNER_ONLY);
}

TEST_F(ClientConfig, FolderUnchangedAfterWriteError) {
  const fs::path file = home_.write(".codex/config.toml", "a = 1");
  // Must match the name under which the code stages its backup, process ID included; otherwise
  // nothing stands in its way and the edit succeeds.
  const std::string staging = fmt::format("config.toml.before-quivane.{}.part", qv_sdk::platform::process_id());
  // Turns the staging name into a folder with something in it, which a file cannot replace.
  home_.write(".codex/" + staging + "/in the way", "");
  try {
    add(CODEX);
    ADD_FAILURE();
  } catch (const ClientConfigError& error) {
    EXPECT_EQ(error.code(), "CONFIG_UNWRITABLE");
    EXPECT_EQ(error.what(), "cannot write " + file.string() + ": Directory not empty");
  }
  // Neither a finished backup nor another partial file may remain beside the two entries that were
  // there before.
  EXPECT_THAT(names(".codex"), ElementsAre("config.toml", staging));
  EXPECT_EQ(qv_sdk::read_file(file), "a = 1");
}

TEST(ClientFolders, EnvironmentVariables) {
  const auto here = [](const char* replacement) {
    setenv("QV_CLIENT_HOME", replacement, 1);
    const Folders folders = Folders::here();
    unsetenv("QV_CLIENT_HOME");
    return std::vector{folders.home, folders.roaming, folders.local};
  };
  // Stays set for both calls: a replacement home takes precedence over it in the first, and it
  // supplies the roaming folder in the second.
  setenv("APPDATA", "/roaming", 1);
  EXPECT_THAT(here("/stand-in"), ElementsAre("/stand-in", "/stand-in/AppData/Roaming", "/stand-in/AppData/Local"));
  const fs::path home = qv_sdk::platform::home_folder();
  EXPECT_THAT(here(""), ElementsAre(home, "/roaming", home / "AppData/Local"));
  unsetenv("APPDATA");
}

}  // namespace
}  // namespace qv_core::mcp
