// What the documents say is so: the lines that README.md has for a newcomer, in a shell, with the plug-in that `./qv
// run` gives to a new installation, and the routes, events, members and words that API.md lists.

#include <gmock/gmock.h>

#include <boost/algorithm/string/replace.hpp>
#include <regex>
#include <set>

#include "qv_core/run/file_list.hpp"
#include "qv_core/run/status.hpp"
#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/categories.hpp"
#include "qv_sdk/i18n.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/split.hpp"
#include "tests/build_paths.hpp"
#include "tests/end_to_end/running_core.hpp"
#include "tests/loopback_site.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using boost::replace_all;
using boost::replace_first;
using testing::HasSubstr;

const fs::path PROJECT = fs::path(TESTS_DIR).parent_path();

// Copies the example plug-ins into a new installation and starts a core on it. The site gives the
// same picture for whatever address is asked. `core` is declared last and so is destroyed first,
// while its folder and the site still exist.
class Readme : public testing::Test {
 protected:
  Readme() {
    fs::create_directories(home.path() / "install");
    fs::copy(PROJECT / "examples/plugins", home.path() / "install/plugins", fs::copy_options::recursive);
    core.emplace(home.path());
  }

  /// Enters all lines that README.md has for a shell.
  ProcessResult run_shell_commands() {
    fs::create_directories(home.path() / ".local/share");
    // The commands look for the installation below HOME, so a link leads from there to the folder
    // of this core. A second call in one test would throw, since the link exists.
    fs::create_directory_symlink(core->install_dir, home.path() / ".local/share/quivane");
    std::string lines;
    const std::string readme = qv_sdk::read_file(PROJECT / "README.md");
    // A block that contains a backtick doesn't fit the pattern, and its commands wouldn't be run.
    const std::regex block("```sh\n([^`]+)```");
    for (std::sregex_iterator each(readme.begin(), readme.end(), block); each != std::sregex_iterator(); ++each) {
      lines += (*each)[1];
    }
    // The documented site and port give way to the test's own: the first mention of the site, but
    // the port wherever it stands.
    replace_first(lines, "https://www.debian.org/", site.address());
    replace_all(lines, ":8765/", ":" + std::to_string(core->port) + "/");
    // One shell gets the lines of all blocks, so variables from an earlier block still hold in a
    // later one.
    Process shell({"/bin/sh", "-c", lines}, {"HOME=" + home.path().string(), "PATH=/usr/bin:/bin"}, home.path());
    wait_until([&] { return shell.has_ended(); });
    return shell.wait();
  }

  const TemporaryFolder home;
  const LoopbackSite site{
      [](LoopbackSite::Visit& visit) { visit.respond("200 OK", "Content-Type: image/png\r\n", "a logo"); }};
  std::optional<RunningCore> core;
};

TEST_F(Readme, ShellCommands) {
  const ProcessResult result = run_shell_commands();
  // The names are in the order of text, where "100" comes before "50".
  EXPECT_THAT(result.out,
              testing::StartsWith("\"done\":3,\"failed\":0\nopenlogo-100.png\nopenlogo-50.png\nopenlogo-75.png\n"));
  EXPECT_THAT(result.out, HasSubstr(".codex/config.toml\""));
  EXPECT_THAT(result.out,
              testing::ContainsRegex("http://quivane-[0-9a-f]{32}[.]localhost:[0-9]+/[?]token=" + core->token + "\n$"));
  EXPECT_EQ(result.err, "");
}

/// An error message must not be taken for an id: `curl` would send the token to each of its words.
TEST_F(Readme, ShellCommandsWithoutPlugin) {
  fs::remove_all(core->install_dir / "plugins/direct-links");
  core->client().ask("POST /api/plugins/refresh");
  const ProcessResult result = run_shell_commands();
  EXPECT_TRUE(result.out.starts_with("{\"detail\":\"no plugin 'direct-links' is installed\"}\n")) << result.out;
  EXPECT_EQ(result.err, "");
}

using Names = std::set<std::string>;

/// All that the pattern's groups find in a text, joined by a blank.
Names all_matches(const std::string& text, const char* pattern) {
  // `size` counts the whole match as well: one group gives 2, and two give 3, which are joined as
  // in "GET /projects". The set drops repeated finds and their order.
  const std::regex regex(pattern);
  Names found;
  for (std::sregex_iterator each(text.begin(), text.end(), regex); each != std::sregex_iterator(); ++each) {
    found.insert(each->size() < 3 ? (*each)[1].str() : (*each)[1].str() + ' ' + (*each)[2].str());
  }
  return found;
}

Names members_of(const Json& object) {
  Names names;
  for (const auto& [name, value] : object.as<JsonObject>()) {
    names.insert(name);
  }
  return names;
}

Names texts_in(const auto& texts) { return {texts.begin(), texts.end()}; }

// Without a further `end`, the result goes on to the end of the text, as `substr` cuts the huge
// count down. The last section thus needs no mark behind it.
std::string between(const std::string& text, const std::string& begin, const std::string& end) {
  const std::size_t from = text.find(begin) + begin.size();
  return text.substr(from, text.find(end, from) - from);
}

// Compares API.md with the source and with the answers of a running core. The sets must be equal,
// so a test fails for an undocumented name as well as for a documented one that has gone.
class ApiPage : public Readme {
 protected:
  // The mark fits headings of several levels, since "## A run" contains "# A run". The next
  // heading ends the section, even that of a subsection.
  std::string section(const std::string& heading) const { return between(page, "# " + heading + "\n", "\n#"); }

  /// The names in the first column of the table there.
  Names rows(const std::string& heading) const {
    // Takes the cells first and then the names in backticks from them, so that a cell may hold
    // several, and one without backticks adds none.
    Names names;
    for (const std::string& cell : all_matches(section(heading), "\n[|]([^|]+)")) {
      names.merge(all_matches(cell, "`([^`]+)`"));
    }
    return names;
  }

  /// The names in the second column, of the row that begins with `name`.
  Names words(const std::string& heading, const std::string& name) const {
    // Begins behind the first column, so `name` itself isn't among the words.
    return all_matches(between(section(heading), "\n| `" + name + "` |", "\n"), "`([^`]+)`");
  }

  const std::string page = qv_sdk::read_file(PROJECT / "API.md");
};

TEST_F(ApiPage, RoutesAndEvents) {
  const auto routes = [](const std::string& text, const char* pattern) {
    Names found;
    for (const std::string& route : all_matches(text, pattern)) {
      found.insert(std::regex_replace(route, std::regex("/([{][a-z]+[}]|[A-Z]+)"), "/*"));
    }
    return found;
  };
  EXPECT_EQ(routes(page, "`([A-Z]+) /api([^ ?`]+)"),
            routes(qv_sdk::read_file(PROJECT / "qv_core/api/routes.cpp"), "Route[(]\"([A-Z]+)\", \"([^\"]+)"));

  const Names events = all_matches(qv_sdk::read_file(PROJECT / "qv_core/events.hpp"), " = \"([a-z]+[.][a-z]+)\"");
  EXPECT_EQ(rows("The stream of events"), events);
  // An event needs a row in the table and also an example in the section.
  EXPECT_EQ(all_matches(section("The stream of events"), "\"([a-z]+[.][a-z]+)\""), events);
}

TEST_F(ApiPage, MembersOfResponses) {
  fs::create_directories(home.path() / "full/of things");
  const std::string id = to_text(
      read_json(core->client()
                    .ask("POST /api/projects", "",
                         R"({"name": "P", "plugin_id": "direct-links", "destination": ")" +
                             (home.path() / "full").string() + R"(", "sources": [")" + site.address("/a.png") + "\"]}")
                    .body)["id"]);
  const auto project = [&] { return read_json(core->client().ask("GET /api/projects/" + id).body); };
  EXPECT_EQ(rows("A project"), members_of(project()));  // with a warning, since the folder isn't empty
  core->client().ask("POST /api/projects/" + id + "/run");
  // The run and its list of files are compared in their final state; `at(0)` below throws if there
  // is no file.
  wait_until([&] { return project()["run"]["state"] == Json("finished"); });
  EXPECT_EQ(rows("A run"), members_of(project()["run"]));
  const Json files = read_json(core->client().ask("GET /api/projects/" + id + "/items").body);
  const Json file = files["items"].as<JsonArray>().at(0);
  EXPECT_EQ(rows("A file"), members_of(file));
  core->client().ask("POST /api/projects/" + id + "/items/discard", "",
                     R"({"keys": [")" + to_text(file["key"]) + "\"]}");
  const Json journal = read_json(core->client().ask("GET /api/projects/" + id + "/journal").body);
  EXPECT_EQ(rows("An entry of the journal"), members_of(journal["entries"].as<JsonArray>().at(0)));
}

TEST_F(ApiPage, ValuesOfEnumerations) {
  using namespace qv_core;
  EXPECT_EQ(words("A run", "state"), texts_in(texts_of(run::RunState())));
  EXPECT_EQ(words("A run", "result"), texts_in(texts_of(run::RunResult())));
  EXPECT_EQ(words("A file", "state"), texts_in(texts_of(storage::ItemState())));
  EXPECT_EQ(words("A file", "category"), texts_in(texts_of(qv_sdk::FileCategory())));
  // Finds the orders by the layout of the source: four blanks, a brace, a name in lower case, a
  // comma. Another layout would lose names here. ARRIVAL comes from its constant.
  Names orders = all_matches(qv_sdk::read_file(PROJECT / "qv_core/run/file_list.cpp"), "\n    [{]\"([a-z]+)\", ");
  orders.emplace(run::ARRIVAL);
  EXPECT_EQ(words("Words in a query", "order"), orders);
  // The top level of this dictionary has the locales as its keys.
  EXPECT_EQ(words("Words in a query", "locale"), members_of(Json(qv_sdk::i18n::COMMON.to_dict())));
}

}  // namespace
