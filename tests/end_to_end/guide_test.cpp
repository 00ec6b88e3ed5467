// The plug-ins of PLUGINS.md, exactly as they stand there.

#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include <boost/algorithm/string/replace.hpp>
#include <regex>

#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "tests/end_to_end/runs_in_a_core.hpp"
#include "tests/loopback_site.hpp"
#include "tests/qv_core/storage/storage.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;

/// An address on the internet. Requests to it go to the site of the test, which is the plug-ins' proxy.
const std::string PUBLIC = "http://1.1.1.1";

class Guide : public RunsInACore {
 protected:
  Guide() {
    const std::regex example("`([a-z-]+/[a-z.]+)`\n\n```[a-z]+\n([^`]+)```");
    for (std::sregex_iterator each(guide.begin(), guide.end(), example); each != std::sregex_iterator(); ++each) {
      home.write("install/plugins/" + (*each)[1].str(), (*each)[2]);
    }
    home.write("install/plugins/engine-albums/libs.txt", "album-reader==1.2");
    home.write("install/plugins/engine-albums/libs/album_reader.py",
               "def pictures(page, user, password):\n"
               "  return [(f'{user} {password}.png', page.replace('/albums/summer', '/large.png'))]");
    core.emplace(home.path(), std::vector<std::string>(),
                 std::vector<std::string>{"http_proxy=" + site.address(), "no_proxy=127.0.0.1"});
  }

  static void answer(LoopbackSite::Visit& visit) {
    const std::string& target = visit.request().target;
    if (target.ends_with("/albums/summer")) {
      visit.answer("200 OK", "",
                   R"(<a href="large.png">AC/DC: live</a> <a href="small.png">2</a> <a href="/">home</a>)");
    } else if (target.ends_with("/albums/moved")) {
      visit.answer("302 Found", "Location: http://127.0.0.1:1/albums/summer\r\n");
    } else {
      visit.answer("200 OK", "", std::string(target.ends_with("small.png") ? 10 : 2000, 'x'));
    }
  }

  /// Runs a project of the album, and answers with the files that it has brought.
  std::string download(const std::string& plugin, const std::string& name, const std::string& answers = "{}") {
    const Json made = ask("POST /api/projects", fmt::format(R"({{"name": "{}", "sources": ["{}"], "plugin_id": "{}",
        "section_settings": {}}})",
                                                            name, site.address("/albums/summer"), plugin, answers));
    const std::string id = to_text(made["id"]);
    start(id);
    EXPECT_EQ(end_of(id), "completed None") << core->log();
    std::set<std::string> names;
    for (const fs::directory_entry& each : fs::directory_iterator(file(name, ""))) {
      names.insert(each.path().filename());
    }
    return fmt::format("{}", fmt::join(names, " "));
  }

  const std::string guide = qv_sdk::read_file(fs::path(TESTS_DIR).parent_path() / "PLUGINS.md");
  const LoopbackSite site{answer};
};

TEST_F(Guide, HasPlugInsThatDoWhatItSays) {
  EXPECT_EQ(download("albums", "all"), "large.png small.png");

  const std::string source = fmt::format(R"("source": "{}")", site.address("/albums/summer"));
  EXPECT_THAT(repr(ask("POST /api/detect", "{" + source + "}")), HasSubstr("'item_count': 2"));
  EXPECT_THAT(repr(ask("POST /api/detect", R"({"source": ")" + PUBLIC + "/albums/moved\"}")), HasSubstr("unreachable"));
  EXPECT_THAT(repr(ask("POST /api/ask-about", R"({"plugin_id": "chosen-albums", )" + source + "}")),
              HasSubstr("Only these pictures"));
  EXPECT_EQ(download("chosen-albums", "large ones"), "AC_DC_ live.png");
  EXPECT_EQ(download("chosen-albums", "small ones", R"({"album": {"wanted": ["small.png"]}})"), "");

  const std::pair<std::string, const char*> calls[] = {
      {PUBLIC + "/albums/summer", "['large.png', 'small.png']"},
      {PUBLIC + "/albums/moved", "NOT_PUBLIC"},
      {site.address("/albums/summer"), "NOT_PUBLIC"},
      {"file:///etc/hostname", "NOT_PUBLIC"},
  };
  for (const auto& [url, answer] : calls) {
    EXPECT_THAT(
        repr(ask("POST /api/plugins/album-tools/tools/list_album", R"({"arguments": {"url": ")" + url + "\"}}")),
        HasSubstr(answer))
        << url;
  }

  EXPECT_THAT(repr(ask("GET /api/plugins")), HasSubstr("setting 'user' is not set"));
  ask("PATCH /api/settings/plugin:engine-albums", R"({"values": {"user": "anna", "password": "1234"}})");
  EXPECT_EQ(download("engine-albums", "by an engine"), "anna 1234.png");
}

/// On the first day, the site has lost two pictures. On the second, one of them is back, and a person stops the run.
TEST_F(Guide, HasAPlugInThatFetchesWhatIsNewAndMissesNothing) {
  std::atomic<int> day = 1;
  const LoopbackSite album([&](LoopbackSite::Visit& visit) {
    const std::string& target = visit.request().target;
    const auto list = [&](const std::string& date, const std::vector<std::string>& names) {
      JsonArray pictures;
      for (const std::string& name : names) {
        pictures.emplace_back(JsonArray{date, fmt::format("http://{}/{}", visit.request().header("host"), name)});
      }
      visit.answer("200 OK", "", write_json(pictures, COMPACT));
    };
    if (target == "/albums/news?page=1") {
      day == 1 ? list("2026-01", {"old", "back", "gone"}) : list("2026-02", {"new", "newer"});
    } else if (target == "/albums/news?page=2") {
      day == 1 ? list("", {}) : list("2026-01", {"old", "back"});
    } else if (target == "/albums/news?page=3") {
      list("", {});
    } else if (day == 1 && target != "/old") {
      visit.answer("404 Not Found");
    } else if (day == 2 && target != "/new") {
      visit.wait(std::chrono::hours(1));
    } else {
      visit.answer("200 OK", "", "a picture");
    }
  });
  const std::string id = to_text(ask("POST /api/projects", fmt::format(R"({{"name": "news", "sources": ["{}"],
      "plugin_id": "album-news"}})",
                                                                       album.address("/albums/news")))["id"]);
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  day = 2;
  start(id);
  wait_until([&] { return exists(file("news", "new")); });
  wait_until([&] { return ask("GET /api/projects/" + id)["run"]["counts"]["failed"] == Json(1); });
  stop(id);
  EXPECT_EQ(end_of(id), "stopped None");
  const fs::path folder = core->install_dir / "projects" / id;
  const fs::path last_visit = folder / "plugins/album-news/last_visit";
  EXPECT_EQ(qv_sdk::read_file(last_visit), "2026-01");
  day = 3;
  start(id);
  EXPECT_EQ(end_of(id), "completed None");
  EXPECT_EQ(qv_sdk::read_file(last_visit), "2026-02");
  qv_core::storage::Database db = qv_core::storage::open_project_db(folder);
  EXPECT_EQ(table(db, "SELECT state FROM item ORDER BY key"), "'done'\n'cancelled'\n'done'\n'done'\n'done'\n");
}

TEST_F(Guide, CompilesAnEngine) {
  std::smatch block;
  ASSERT_TRUE(std::regex_search(guide, block, std::regex("```sh\n([^`]*compileall[^`]*)```")));
  const std::string command = boost::replace_first_copy(block[1].str(), "build/dist/qv-core", PROGRAM);
  const fs::path plugins = core->install_dir / "plugins";
  const Ended compiled = run({"/bin/sh", "-c", command}, {}, plugins);
  EXPECT_EQ(compiled.code, 0) << compiled.out << compiled.err;

  // In the header of such a file, this is for one that holds as long as its source has the same hash.
  constexpr char CHECKED_HASH = 3;
  EXPECT_EQ(qv_sdk::read_file(plugins / "engine-albums/libs/__pycache__/album_reader.cpython-313.pyc")[4],
            CHECKED_HASH);
}

TEST_F(Guide, HasPlugInsThatPassATypeChecker) {
  for (const char* plugin : {"chosen-albums", "album-tools"}) {
    const Ended checked = run({"/usr/bin/mypy", "--check-untyped-defs", "--cache-dir=/dev/null",
                               core->install_dir / "plugins" / plugin / "worker.py"},
                              {"MYPYPATH=" + (SHIPPED / "stubs").string()});
    EXPECT_EQ(checked.code, 0) << checked.out << checked.err;
  }
}

}  // namespace
