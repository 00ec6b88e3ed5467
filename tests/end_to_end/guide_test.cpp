// The plug-ins of PLUGINS.md, exactly as they stand there.

#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include <regex>

#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "tests/end_to_end/core_fixture.hpp"
#include "tests/end_to_end/guide_plugins.hpp"
#include "tests/loopback_site.hpp"
#include "tests/qv_core/storage/storage.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;

/// An address on the internet. Requests to it go to the site of the test, which is the plug-ins' proxy.
const std::string PUBLIC = "http://1.1.1.1";

// Puts the guide's plug-ins into a temporary home, starts the core there and lets them fetch from
// one small site. A test posts a project with create(), goes on with start() and wait_for_end(),
// and at last looks at the fetched names with files_of(); download() and download_from() join
// these steps. The site is also the core's HTTP proxy, so that addresses outside the loopback
// reach it too.
class PluginGuide : public CoreFixture {
 protected:
  PluginGuide() {
    // `site` and `guide` are built before this body runs, so the address of the site is known when
    // the core gets its environment.
    install_guide_plugins(home);
    home.write("install/plugins/engine-albums/libs.txt", "album-reader==1.2");
    // This album_reader makes the file name from the user and the password, so the name of the
    // fetched file shows which settings have reached it: anna and 1234 give `anna 1234.png`.
    home.write("install/plugins/engine-albums/libs/album_reader.py",
               "def pictures(page, user, password):\n"
               "  return [(f'{user} {password}.png', page.replace('/albums/summer', '/large.png'))]");
    // The two loopback addresses bypass the proxy, and other hosts go through it. The C locale
    // does not name UTF-8, yet projects such as 京都 must work under it.
    core.emplace(home.path(), std::vector<std::string>(),
                 std::vector<std::string>{"LC_ALL=C", "http_proxy=" + site.address(), "no_proxy=127.0.0.1,127.0.0.2"});
  }

  static void respond(LoopbackSite::Visit& visit) {
    const std::string& target = visit.request().target;
    if (target.ends_with("/albums/summer") || target.ends_with("/albums/%E4%BA%AC%E9%83%BD")) {
      // Three links, of which two lead to pictures. The text of the first has a slash, which
      // cannot stand in a file name, and a colon.
      visit.respond("200 OK", "",
                    R"(<a href="large.png">AC/DC: live</a> <a href="small.png">2</a> <a href="/">home</a>)");
    } else if (target.ends_with("/albums/moved")) {
      visit.respond("302 Found", "Location: http://127.0.0.1:1/albums/summer\r\n");
    } else {
      visit.respond("200 OK", "", std::string(target.ends_with("small.png") ? 10 : 2000, 'x'));
    }
  }

  /// Creates a project and returns its id. `more` has further members of its JSON.
  std::string create(const std::string& plugin, const std::string& name, const std::string& source,
                     const std::string& more = "") {
    // Doubled braces come out as single ones. `more` is pasted right behind the plug-in's id, so
    // it must be empty or begin with a comma, as in `, "settings": {...}`. Nothing is escaped
    // here.
    constexpr const char* FORM = R"({{"name": "{}", "sources": ["{}"], "plugin_id": "{}"{}}})";
    return to_text(ask("POST /api/projects", fmt::format(FORM, name, source, plugin, more))["id"]);
  }

  // Takes the project's name, not the id that create() returns. The set sorts the names, since a
  // directory is listed in no fixed order; an empty folder gives "", and a missing one throws.
  std::string files_of(const std::string& project) const {
    std::set<std::string> names;
    for (const fs::directory_entry& each : fs::directory_iterator(file(project, ""))) {
      names.insert(each.path().filename());
    }
    return fmt::format("{}", fmt::join(names, " "));
  }

  /// Runs a project of the album, and returns the names of the files that it has fetched.
  std::string download(const std::string& plugin, const std::string& name, const std::string& answers = "{}") {
    return download_from(site.address("/albums/summer"), plugin, name, answers);
  }
  std::string download_from(const std::string& album, const std::string& plugin, const std::string& name,
                            const std::string& answers = "{}") {
    // `answers` must be a whole JSON object, for it becomes the value of `section_settings`.
    const std::string id = create(plugin, name, album, R"(, "section_settings": )" + answers);
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None") << core->log();
    return files_of(name);
  }

  const std::string guide = plugin_guide();
  // The handler is static, so it needs nothing of the fixture, and the site can be built before
  // the constructor's body asks for its address.
  const LoopbackSite site{respond};
};

TEST_F(PluginGuide, ExamplePlugins) {
  EXPECT_EQ(download("albums", "all"), "large.png small.png");

  // One JSON member without braces, so that it can stand alone in a request or follow another
  // member.
  const std::string source = fmt::format(R"("source": "{}")", site.address("/albums/summer"));
  EXPECT_THAT(repr(ask("POST /api/detect", "{" + source + "}")), HasSubstr("'item_count': 2"));
  // The page redirects to port 1 of the loopback, so this source counts as unreachable although
  // its first answer comes.
  EXPECT_THAT(repr(ask("POST /api/detect", R"({"source": ")" + PUBLIC + "/albums/moved\"}")), HasSubstr("unreachable"));
  EXPECT_THAT(repr(ask("POST /api/ask-about", R"({"plugin_id": "chosen-albums", )" + source + "}")),
              HasSubstr("Only these pictures"));
  // This plug-in names a file after the text of its link, with `/` and `:` turned into `_`. The
  // small picture is left out.
  EXPECT_EQ(download("chosen-albums", "large ones"), "AC_DC_ live.png");
  EXPECT_EQ(download_from(site.address("/albums/京都"), "albums", "京都"), "large.png small.png");
  // The host needs no name lookup by the core, as the request goes to the proxy, which looks at
  // the path alone.
  EXPECT_EQ(download_from("http://фото.example/albums/京都", "chosen-albums", "фото"), "AC_DC_ live.png");
  // Nothing is fetched here, and still the run must complete, since download_from() checks that
  // before it lists the folder.
  EXPECT_EQ(download("chosen-albums", "small ones", R"({"album": {"wanted": ["small.png"]}})"), "");

  // Only a public address that stays public gives a list. A redirect to the loopback, the loopback
  // itself and a `file:` address are refused with the same code.
  const std::pair<std::string, const char*> calls[] = {
      {PUBLIC + "/albums/summer", "['large.png', 'small.png']"},
      {PUBLIC + "/albums/moved", "NOT_PUBLIC"},
      {site.address("/albums/summer"), "NOT_PUBLIC"},
      {"file:///etc/hostname", "NOT_PUBLIC"},
  };
  for (const auto& [url, response] : calls) {
    EXPECT_THAT(
        repr(ask("POST /api/plugins/album-tools/tools/list_album", R"({"arguments": {"url": ")" + url + "\"}}")),
        HasSubstr(response))
        << url;
  }

  // This must come before the settings are stored, because the plug-in is reported as unready only
  // while `user` is missing.
  EXPECT_THAT(repr(ask("GET /api/plugins")), HasSubstr("setting 'user' is not set"));
  ask("PATCH /api/settings/plugin:engine-albums", R"({"values": {"user": "anna", "password": "1234"}})");
  EXPECT_EQ(download("engine-albums", "by an engine"), "anna 1234.png");
}

/// On the first day, the site has lost two pictures. On the second, one of them is back, and a person stops the run.
TEST_F(PluginGuide, ExampleThatFetchesOnlyNewFiles) {
  // The site reads the day while the test changes it, hence the atomic. It is declared before the
  // site, so it outlives the handler that refers to it.
  std::atomic<int> day = 1;
  const LoopbackSite album([&](LoopbackSite::Visit& visit) {
    const std::string& target = visit.request().target;
    // Answers with pairs of date and address. Without names the answer is `[]`, whatever the date,
    // and such a page ends the list.
    const auto list = [&](const std::string& date, const std::vector<std::string>& names) {
      JsonArray pictures;
      for (const std::string& name : names) {
        pictures.emplace_back(JsonArray{date, fmt::format("http://{}/{}", visit.request().header("host"), name)});
      }
      visit.respond("200 OK", "", write_json(pictures, COMPACT));
    };
    if (target == "/albums/news?page=1") {
      day == 1 ? list("2026-01", {"old", "back", "gone"}) : list("2026-02", {"new", "newer"});
    } else if (target == "/albums/news?page=2") {
      day == 1 ? list("", {}) : list("2026-01", {"old", "back"});
    } else if (target == "/albums/news?page=3") {
      list("", {});
    } else if (day == 1 && target != "/old") {
      // On day 1 only /old can be fetched, so /back and /gone fail.
      visit.respond("404 Not Found");
    } else if (day == 2 && target != "/new") {
      // On day 2 everything but /new hangs, which keeps the run going until the test stops it.
      visit.wait(std::chrono::hours(1));
    } else {
      visit.respond("200 OK", "", "a picture");
    }
  });
  const std::string id = create("album-news", "news", album.address("/albums/news"));
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  day = 2;
  start(id);
  wait_until([&] { return exists(file("news", "new")); });
  // The stop comes only when `new` is on the disk and one failure is counted, so it hits the run
  // in the middle of its work.
  wait_until([&] { return ask("GET /api/projects/" + id)["run"]["counts"]["failed"] == Json(1); });
  stop(id);
  EXPECT_EQ(wait_for_end(id), "stopped None");
  const fs::path folder = core->install_dir / "projects" / id;
  const fs::path last_visit = folder / "plugins/album-news/last_visit";
  // A stopped run must not move the date forward: `newer` has not arrived, and with 2026-02 stored
  // here the next run could pass it over.
  EXPECT_EQ(qv_sdk::read_file(last_visit), "2026-01");
  // From day 3 on, neither of the rules for days 1 and 2 applies: the pages stay those of day 2,
  // and each picture is sent at once.
  day = 3;
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(qv_sdk::read_file(last_visit), "2026-02");
  qv_core::storage::Database db = qv_core::storage::open_project_db(folder);
  // There are five pictures: back, gone, new, newer and old. The second row is `gone`, which no
  // page has listed since day 1.
  EXPECT_EQ(table(db, "SELECT state FROM item ORDER BY key"), "'done'\n'cancelled'\n'done'\n'done'\n'done'\n");
}

/// A person stops the run when the plug-in has read all pages, and no picture has come yet.
TEST_F(PluginGuide, ExampleThatResumesItsSearch) {
  struct Case {
    const char* project;
    const char* options;
    const char* first_page;
  };
  for (const auto& [project, options, first_page] :
       {Case("continued", R"({"resume": true})", "/albums/long?page=3"), Case("anew", "", "/albums/long?page=1")}) {
    std::atomic<bool> is_slow = true;
    const LoopbackSite album([&](LoopbackSite::Visit& visit) {
      const std::string& target = visit.request().target;
      // The last character is the page's number, as in `/albums/long?page=3`. A picture's address
      // ends in `g` and is dealt with before this is compared.
      const char page = target.back();
      if (target.ends_with("png")) {
        visit.wait(std::chrono::hours(is_slow ? 1 : 0));
        visit.respond("200 OK", "", "a picture");
      } else if (page == '3') {
        visit.respond("200 OK", "", "[]");
      } else {
        visit.respond("200 OK", "",
                      fmt::format(R"([["{1}", "http://{0}/{1}.png"]])", visit.request().header("host"), page));
      }
    });
    const std::string id = create("long-albums", project, album.address("/albums/long"));
    start(id);
    // Three pages, of which the last is empty, and two pictures make five requests. The pictures
    // are counted although they still wait for their answers.
    wait_until([&] { return album.requests().size() == 5; });
    stop(id);
    EXPECT_EQ(wait_for_end(id), "stopped None");
    EXPECT_EQ(ask("GET /api/projects/" + id)["run"]["resumable"], Json(true));

    is_slow = false;
    start(id, options);
    EXPECT_EQ(wait_for_end(id), "completed None");
    EXPECT_EQ(ask("GET /api/projects/" + id)["run"]["resumable"], Json(false));
    EXPECT_EQ(files_of(project), "1.png 2.png");
    const auto requests = album.requests();
    const auto is_page = [](const LoopbackSite::Request& each) { return each.target.starts_with("/albums"); };
    // The first five requests belong to the stopped run. The first page asked for after them shows
    // where the search began: at page 3, the last one read, with `resume`, and at page 1 without
    // it.
    EXPECT_EQ(std::find_if(requests.begin() + 5, requests.end(), is_page)->target, first_page);
  }
}

/// The site makes new addresses and a new login for each visit, for one browser. One address of every other visit has
/// expired at once, and one file is on a host that must not get the login.
TEST_F(PluginGuide, ExampleWithLoginAndExpiringAddresses) {
  std::atomic<int> visits = 0;
  std::atomic<bool> is_corrected = false;
  const auto send_episode = [&](LoopbackSite::Visit& visit) {
    visit.respond("200 OK", "", is_corrected ? "corrected" : "an episode");
  };
  const LoopbackSite other_host(
      [&](LoopbackSite::Visit& visit) {
        // Any cookie that arrives here is refused, so `three.mp3` can only be fetched if the login
        // stays with the host that has set it.
        visit.request().header("cookie").empty() ? send_episode(visit) : visit.respond("403 Forbidden");
      },
      "127.0.0.2");
  std::string browser;
  const LoopbackSite show([&](LoopbackSite::Visit& visit) {
    const std::string& target = visit.request().target;
    if (target == "/shows/news") {
      browser = visit.request().header("user-agent");
      // The visit's number is both the first part of the new addresses and the login: visit 2
      // gives `/2/one` and `id=2`.
      const int number = ++visits;
      const std::string address = fmt::format("http://{}/{}", visit.request().header("host"), number);
      visit.respond("200 OK", fmt::format("Set-Cookie: id={}; Path=/\r\nSet-Cookie: lang=en\r\n", number),
                    fmt::format(R"([["one.mp3", "{0}/one"], ["two.mp3", "{0}/two"], ["three.mp3", "{1}"]])", address,
                                other_host.address("/three")));
    } else if ((target[1] % 2 == 1 && target.ends_with("two")) || visit.request().header("user-agent") != browser ||
               visit.request().header("cookie") != fmt::format("id={}; lang=en", target[1])) {
      // `target[1]` is the digit of the visit, and the codes of odd digits are odd too, so
      // `/1/two` and `/3/two` are refused. The same happens to a request with another browser's
      // name or with the cookies of another visit.
      visit.respond("403 Forbidden");
    } else {
      send_episode(visit);
    }
  });
  // Without `refresh`, the second run would have no order to replace the files that the first one
  // has left.
  const std::string id =
      create("shows", "news", show.address("/shows/news"), R"(, "settings": {"on_existing": "refresh"})");
  for (const char* content : {"an episode", "corrected"}) {
    is_corrected = content == std::string("corrected");
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
    for (const char* episode : {"one.mp3", "two.mp3", "three.mp3"}) {
      EXPECT_EQ(qv_sdk::read_file(file("news", episode)), content);
    }
  }
  // Each run needs two visits, because `two` has expired after an odd one: 1 and 2 for the first
  // run, 3 and 4 for the second.
  EXPECT_EQ(visits, 4);
}

/// All films have one title, and so has one of the person's own. An earlier run was killed just when it had brought the
/// film 3, and this one is killed within the film 2. The film 0 is gone.
TEST_F(PluginGuide, ExampleThatDownloadsWithoutPump) {
  std::atomic<bool> is_slow = true;
  const LoopbackSite channel([&](LoopbackSite::Visit& visit) {
    const std::string& target = visit.request().target;
    if (target == "/albums/films") {
      JsonArray films;
      for (const char* key : {"0", "1", "2", "3"}) {
        films.emplace_back(JsonArray{key, "Sunset", fmt::format("http://{}/{}", visit.request().header("host"), key)});
      }
      visit.respond("200 OK", "", write_json(films, COMPACT));
    } else if (target == "/0") {
      visit.respond("404 Not Found");
    } else if (target == "/2" && is_slow) {
      // Half of the promised 100000 bytes arrive and then nothing, so the film stays a `.part`
      // file until the worker is killed.
      visit.send("HTTP/1.1 200 OK\r\nContent-Length: 100000\r\n\r\n" + std::string(50'000, 'x'));
      visit.wait(std::chrono::hours(1));
    } else {
      visit.respond("200 OK", "", "film " + target);
    }
  });
  home.write("Downloads/Quivane/films/Sunset.mp4", "the person's");
  // It has the very content that the site would send, as if the earlier run had finished it.
  home.write("Downloads/Quivane/films/Sunset [3].mp4", "film /3");
  const std::string id = create("own-films", "films", channel.address("/albums/films"),
                                fmt::format(R"(, "destination": "{}")", file("films", "").string()));
  start(id);
  wait_until([&] { return files_of("films").find("Sunset [1].mp4") != std::string::npos; });
  wait_until([&] { return files_of("films").find(".part") != std::string::npos; });
  // The worker is killed, not the core, which has to notice the crash and report it.
  kill(core->children()["--run-worker"].at(0), SIGKILL);
  EXPECT_EQ(wait_for_end(id), "crashed run.worker_crashed");
  is_slow = false;
  // The first of these runs finishes film 2. The second shows that a finished film is not fetched
  // again.
  for (int run = 0; run < 2; ++run) {
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
  }
  EXPECT_EQ(files_of("films"), "Sunset [1].mp4 Sunset [2].mp4 Sunset [3].mp4 Sunset.mp4");
  EXPECT_EQ(qv_sdk::read_file(file("films", "Sunset.mp4")), "the person's");
  EXPECT_EQ(qv_sdk::read_file(file("films", "Sunset [2].mp4")), "film /2");
  std::multiset<std::string> targets;
  for (const LoopbackSite::Request& each : channel.requests()) {
    targets.insert(each.target);
  }
  // There are three runs in all. Each reads the list and tries film 0 anew; film 1 is fetched
  // once, film 2 twice because of the kill, and film 3 not at all, as its file was there.
  EXPECT_THAT(targets, testing::ElementsAre("/0", "/0", "/0", "/1", "/2", "/2", "/albums/films", "/albums/films",
                                            "/albums/films"));
}

TEST_F(PluginGuide, CommandThatCompilesAnEngine) {
  std::smatch block;
  ASSERT_TRUE(std::regex_search(guide, block, std::regex("```sh\n([^`]*compileall[^`]*)```")));
  // The guide names the program by its path in a build, so the path is exchanged for that of the
  // program under test. The rest of the command runs as the reader would type it.
  const std::string command = boost::replace_first_copy(block[1].str(), "build/dist/qv-core", PROGRAM);
  const fs::path plugins = core->install_dir / "plugins";
  const ProcessResult compiled = run_program({"/bin/sh", "-c", command}, {}, plugins);
  EXPECT_EQ(compiled.code, 0) << compiled.out << compiled.err;

  // In the header of such a file, this is for one that holds as long as its source has the same hash.
  constexpr char CHECKED_HASH = 3;
  // The first four bytes are Python's magic number, and the flags follow with their lowest byte
  // first. Bit 1 marks a file checked by hash and bit 2 asks for a look at the source: 1 + 2 = 3.
  EXPECT_EQ(qv_sdk::read_file(plugins / "engine-albums/libs/__pycache__/album_reader.cpython-313.pyc")[4],
            CHECKED_HASH);
}

TEST_F(PluginGuide, PluginTestWithoutCore) {
  const fs::path test = core->install_dir / "plugins/albums/test_worker.py";
  // The program itself runs the test file as a worker. The running core gives only the folder, and
  // unittest writes its report to the error output.
  const ProcessResult tested = run_program({PROGRAM, "--run-worker", test});
  EXPECT_EQ(tested.code, 0);
  EXPECT_THAT(tested.err, HasSubstr("Ran 1 test"));
}

TEST_F(PluginGuide, TypeCheckOfExamples) {
  // The list is kept by hand, so a new example in the guide is checked only when its name is added
  // here.
  for (const char* plugin : {"chosen-albums", "album-news", "album-tools", "long-albums", "own-films", "shows"}) {
    // Without the option, mypy would pass over the bodies of functions that have no annotations.
    // Its cache goes to the temporary home.
    const ProcessResult checked = run_program(
        {"/usr/bin/mypy", "--check-untyped-defs", core->install_dir / "plugins" / plugin / "worker.py"},
        {"MYPYPATH=" + (SHIPPED_FOLDER / "stubs").string(), "MYPY_CACHE_DIR=" + (home.path() / "mypy").string()});
    EXPECT_EQ(checked.code, 0) << checked.out << checked.err;
  }
}

}  // namespace
