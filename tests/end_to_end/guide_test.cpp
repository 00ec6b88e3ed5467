// The plug-ins of PLUGINS.md, exactly as they stand there.

#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include <boost/algorithm/string/replace.hpp>
#include <regex>

#include "qv_sdk/support/files.hpp"
#include "tests/end_to_end/runs_in_a_core.hpp"
#include "tests/loopback_site.hpp"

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
