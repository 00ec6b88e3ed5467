// What the documents say is so: the lines that README.md has for a newcomer, in a shell, with the plug-in that `./qv
// run` gives to a new installation, and the routes that API.md lists.

#include <gmock/gmock.h>

#include <boost/algorithm/string/replace.hpp>
#include <regex>
#include <set>

#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/split.hpp"
#include "tests/end_to_end/running_core.hpp"
#include "tests/loopback_site.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using boost::replace_all;
using boost::replace_first;
using testing::HasSubstr;

const fs::path PROJECT = fs::path(TESTS_DIR).parent_path();

// Each test gets its own home folder, web site and running core. Members are destroyed in reverse
// order, so the core goes before the site it downloads from and the folder it works in.
class FirstDownload : public testing::Test {
 protected:
  FirstDownload() {
    fs::create_directories(home.path() / "install");
    fs::copy(PROJECT / "examples/plugins", home.path() / "install/plugins", fs::copy_options::recursive);
    core.emplace(home.path());
  }

  const TemporaryFolder home;
  // Only a target with "film" in it is answered with a file name in the header; the others get
  // just an image type, so a name has to come from the address.
  const LoopbackSite site{[](LoopbackSite::Visit& visit) {
    const char* const film = "Content-Disposition: attachment; filename=\"A film.mkv\"\r\n";
    visit.answer("200 OK", contains(visit.request().target, "film") ? film : "Content-Type: image/png\r\n", "a logo");
  }};
  // Optional so that the constructor can copy the plug-ins into the install folder before the core
  // is started.
  std::optional<RunningCore> core;
};

TEST_F(FirstDownload, TakesTheLinesOfTheReadme) {
  fs::create_directories(home.path() / ".local/share");
  // Lets commands that look under the home folder's .local/share reach the install folder of this
  // test's core.
  fs::create_directory_symlink(core->install_dir, home.path() / ".local/share/quivane");
  std::string lines;
  const std::string readme = qv_sdk::read_file(PROJECT / "README.md");
  const std::regex block("```sh\n([^`]+)```");
  // The blocks are joined in page order into one script, so a later block can use what an earlier
  // one set. A block with a backtick inside would not match.
  for (std::sregex_iterator each(readme.begin(), readme.end(), block); each != std::sregex_iterator(); ++each) {
    lines += (*each)[1];
  }
  replace_first(lines, "https://www.debian.org/", site.address());
  replace_all(lines, ":8765/", ":" + std::to_string(core->port) + "/");
  // The shell gets just these two variables, so nothing from the tester's own environment can help
  // the lines along.
  Process shell({"/bin/sh", "-c", lines}, {"HOME=" + home.path().string(), "PATH=/usr/bin:/bin"}, home.path());
  wait_until([&] { return shell.has_ended(); });
  const Ended ended = shell.wait();
  EXPECT_THAT(ended.out, HasSubstr("\"done\":3\nopenlogo-100.png\nopenlogo-50.png\nopenlogo-75.png\n"));
  EXPECT_THAT(ended.out, HasSubstr(".codex/config.toml\""));
  EXPECT_THAT(ended.out,
              testing::ContainsRegex("http://quivane-[0-9a-f]{32}[.]localhost:[0-9]+/[?]token=" + core->token + "\n$"));
  EXPECT_EQ(ended.err, "");
}

TEST_F(FirstDownload, NamesEachFileByItsAddress) {
  // The first source has a user and password in it and no path; the file is named after the host
  // alone, 127.0.0.1.png.
  std::string sources = '"' + boost::replace_first_copy(site.address(), "//", "//anna:secret@") + '"';
  for (const char* target : {"album/?page=2", "a%2Fb%3a.jpg", "%2e%2e", "photo?id=7", "get.php?film", "com1",
                             "%E3%80%80", "Aux%20.tar.jpg"}) {
    sources += ", \"" + site.address("/") + target + '"';
  }
  const Answer project = core->client().ask(
      "POST /api/projects", "", R"({"name": "P", "plugin_id": "direct-links", "sources": [)" + sources + "]}");
  const std::string id = to_text(read_json(project.body)["id"]);
  core->client().ask("POST /api/projects/" + id + "/run");
  // The folder is listed only after the run has finished, or some names could still be absent.
  wait_until([&] { return contains(core->client().ask("GET /api/projects/" + id).body, R"("state":"finished")"); });
  std::set<std::string> names;
  for (const fs::directory_entry& file : fs::directory_iterator(home.path() / "Downloads/Quivane/P")) {
    names.insert(file.path().filename());
  }
  // Nine sources give nine names, sorted by byte. Escapes are decoded before unfit characters are
  // replaced: a%2Fb%3a.jpg becomes a_b_.jpg. The two dots and the lone wide space leave no usable
  // name, so both fall back to "file" and one gets " (2)". Names that Windows reserves, com1 and
  // Aux, get a leading underscore.
  EXPECT_THAT(names, testing::ElementsAre("127.0.0.1.png", "_Aux .tar.jpg", "_com1.png", "a_b_.jpg", "album.png",
                                          "file (2).png", "file.png", "get.php.mkv", "photo.png"));
}

/// As "GET /projects/*", with a star for each id.
std::set<std::string> routes_in(const char* document, const char* pattern) {
  const std::string text = qv_sdk::read_file(PROJECT / document);
  const std::regex route(pattern);
  std::set<std::string> found;
  for (std::sregex_iterator each(text.begin(), text.end(), route); each != std::sregex_iterator(); ++each) {
    // Both ways of writing an id, {id} and ID, become a star, so /projects/{id}/run and
    // /projects/ID/run compare as equal.
    const std::regex id("[{][a-z]+[}]|[A-Z]+");
    found.insert((*each)[1].str() + ' ' + std::regex_replace((*each)[2].str(), id, "*"));
  }
  return found;
}

TEST(TheApiPage, ListsEveryRouteAndNoOther) {
  // The first pattern leaves out the /api prefix and stops at a question mark, to match paths that
  // the source gives without them.
  EXPECT_EQ(routes_in("API.md", "`([A-Z]+) /api([^ ?`]+)"),
            routes_in("qv_core/api/routes.cpp", "Route[(]\"([A-Z]+)\", \"([^\"]+)"));
}

}  // namespace
