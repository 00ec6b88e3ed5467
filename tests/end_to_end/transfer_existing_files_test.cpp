// Files that have the name that a download is to get: which are recognised, and which are kept beside it.

#include <fcntl.h>
#include <fmt/core.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <csignal>
#include <map>

#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/split.hpp"
#include "tests/end_to_end/transfer_fixture.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;

TEST_F(Transfers, ExistingFilesByChoice) {
  // 64 bits of nanoseconds hold neither this date nor that of the file that stays the same.
  const std::string lately = "Last-Modified: Fri, 04 Jan 2375 00:00:00 GMT\r\n";
  const timespec later[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT}, {.tv_sec = 12'800'000'000, .tv_nsec = 0}};
  respond("/new", {whole_file('A')});
  respond("/same", {response("200 OK", "Last-Modified: Fri, 04 Jan 1991 00:00:00 GMT\r\n", "new")});
  respond("/edited", {response("200 OK", lately, "new")});
  respond("/cut", {cut_off()});
  write_script("all", fmt::format(R"(
want("photo.jpg", "{0}/new")
want("photo.jpg", "{0}/new", key="twin")
want("same", "{0}/same")
want("edited", "{0}/edited")
want("dropped", "{0}/new", on_body="Drop() if 'dropped' in view.key else None")
want("gone", "{0}/gone")
want("cut", "{0}/cut")
want("begun", "{0}/new")
want("folder", "{0}/new")
)",
                                  site.address("")));
  start_core();
  const std::map<std::string, std::string> cases = {
      {"recognise",
       "begun (2): A\nbegun.part: theirs\ncut: old\ndropped: old\nedited: old\nfolder (2): A\ngone: old\n"
       "photo (2).jpg: A\nphoto (3).jpg: A\nphoto.jpg: old\nsame: old\n"},
      {"both",
       "begun (2): A\nbegun.part: theirs\ncut: old\ncut (2).part: broken\ndropped: old\nedited: old\nedited (2): new\n"
       "folder (2): A\ngone: old\nphoto (2).jpg: A\nphoto (3).jpg: A\nphoto.jpg: old\nsame: old\nsame (2): new\n"},
      {"refresh",
       "begun (2): A\nbegun.part: theirs\ncut: old\ncut.part: broken\ndropped: old\nedited: new\nfolder (2): A\n"
       "gone: old\nphoto (2).jpg: A\nphoto (3).jpg: A\nphoto.jpg: old\nsame: old\n"},
  };
  for (const auto& [choice, expected] : cases) {
    for (const char* name : {"photo.jpg", "same", "edited", "dropped", "gone", "cut"}) {
      home.write(file(choice, name), "old");
    }
    ASSERT_EQ(utimensat(AT_FDCWD, file(choice, "same").c_str(), later, 0), 0);
    home.write(file(choice, "begun.part"), "theirs");
    fs::create_directories(file(choice, "folder"));
    const std::string id = create_project(choice, "all", fmt::format(R"({{"on_existing": "{}"}})", choice));
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
    EXPECT_EQ(files(choice), expected);
  }
}

/// Others go on using the folder while a file waits in the queue.
TEST_F(Transfers, ExistingFilesThatAppearDuringRun) {
  write_manifest(R"(, "hosts": [{"mask": "127.0.0.1", "connections": 1}])");
  respond("/first", {[](Visit& visit) {
            visit.wait(std::chrono::milliseconds(500));
            visit.respond("200 OK", "", "x");
          }});
  for (const char* name : {"/begun", "/there", "/begun-small"}) {
    respond(name, {whole_file('A')});
  }
  respond("/small", {response("200 OK", "", "new")});
  write_script("all", fmt::format(R"(
for name in ("first", "begun", "there", "small"):
 want(name, "{0}/" + name)
Path(__file__).with_name("ready").touch()
)",
                                  site.address("")));
  start_core();
  const std::string id = create_project("all", "all");
  start(id);
  wait_until([&] { return exists(home.path() / "install/plugins/site/ready"); });
  home.write(file("all", "begun.part"), "theirs");
  home.write(file("all", "small.part"), "theirs");
  home.write(file("all", "there"), "theirs");
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(files("all"),
            "begun (2): A\nbegun.part: theirs\nfirst: x\nsmall (2): new\nsmall.part: theirs\n"
            "there: theirs\nthere (2): A\n");
}

/// A busy core doesn't know yet whose a new file is. The same run must not take it for somebody else's.
TEST_F(Transfers, NamesWithinOneRun) {
  write_manifest(R"(, "hosts": [{"mask": "127.0.0.1", "connections": 1}])");
  respond("/x", {response("200 OK", "", "x")});
  respond("/slow", {[](Visit& visit) {
            visit.wait(std::chrono::milliseconds(600));
            visit.respond("200 OK", "", "x");
          }});
  write_script("all", fmt::format("want('earlier', '{}')", site.address("/x")));
  start_core();
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");

  // The last file comes forward when the first one lies there and can't be reported.
  write_script("all", fmt::format(R"(
import threading
want("same", "{0}/slow", key="first")
time.sleep(0.1)
want("second", "{0}/slow")
want("third", "{0}/x")
want("same", "{0}/x", key="last")
time.sleep(0.1)
core = os.getppid()
os.kill(core, signal.SIGSTOP)
threading.Timer(2, lambda: os.kill(core, signal.SIGCONT)).start()
for n in range(20000):
 ctx.emit(Item(str(n), "u"))
)",
                                  site.address("")));
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(files("all"), "earlier: x\nsame: x\nsame (2): x\nsecond: x\nthird: x\n");
}

/// The person has deleted a project without its files, and creates it again.
TEST_F(Transfers, RecogniseFilesWithRepeatedTitles) {
  const std::map<char, const char*> titles = {{'A', "Sunset"}, {'B', "Sunset"}, {'C', "Sunset"}, {'D', "Dawn"},
                                              {'E', "Dawn"},   {'F', "Alone"},  {'G', "Gap"},    {'H', "Gap"}};
  for (const auto& [version, title] : titles) {
    respond("/" + std::string(1, version), {whole_file(version)});
  }
  start_core();
  struct Case {
    const char* choice;
    const char* form;              ///< of a title, a key and an address
    const char* expected_offsets;  ///< of the requests for "F", with those of the cases before
  };
  for (const auto& [choice, form, expected_offsets] :
       {Case{"recognise", "want('{0}', '{2}', key='{1}')\n", "0"},
        Case{"refresh", "want('{0}', '{2}', key='{1}')\n", "0 0 0"},
        Case{"recognise", "want('x', '{2}', key='{1}', on_headers='Download(\"{0}\")')\n", "0 0 0 0 0"}}) {
    const std::string folder = std::to_string(std::string_view(expected_offsets).size());
    SCOPED_TRACE(folder);
    std::string id;
    for (const std::string versions : {"ABDFGH", "HECFDBA"}) {
      std::string lines;
      for (const char version : versions) {
        lines +=
            fmt::format(fmt::runtime(form), titles.at(version), version, site.address("/" + std::string(1, version)));
      }
      write_script("gallery", lines);
      ask("DELETE /api/projects/" + id);
      start(id = create_project_in(file(folder, ""), "gallery", choice));
      EXPECT_EQ(wait_for_end(id), "completed None");
      for (const auto& entry : fs::directory_iterator(file(folder, ""))) {
        if (qv_sdk::read_file(entry) == body('G')) {
          fs::remove(entry);  // which leaves a gap in the numbers
        }
      }
    }
    std::string shown;
    for (const JsonObject& item : objects_in(ask("GET /api/projects/" + id + "/items")["items"])) {
      shown += to_text(item["key"]) + qv_sdk::read_file(file(folder, to_text(item["path"]))).substr(0, 1) + " ";
    }
    EXPECT_EQ(shown, "HH EE CC FF DD BB AA ");
    EXPECT_EQ(std::ranges::distance(fs::directory_iterator(file(folder, ""))), 7);
    EXPECT_EQ(requested_offsets(site, "/F"), expected_offsets);
  }
}

/// The person has kept the first and the third picture with that title, and the site has a new one.
TEST_F(Transfers, NewFileBesideOldOnesOfItsTitle) {
  respond("/x", {response("200 OK", "", "new")});
  write_script("all", fmt::format("want('x', '{}')", site.address("/x")));
  start_core();
  home.write(file("all", "x"), "first");
  home.write(file("all", "x (3)"), "third");
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(files("all"), "x: first\nx (2): new\nx (3): third\n");
}

/// The site has another picture with the same title, and the plug-in ends before it submits that. So the name alone
/// doesn't tell which of them the existing file is.
TEST_F(Transfers, RecogniseAfterInterruptedSearch) {
  respond("/x", {response("200 OK", "", "new")});
  respond("/y", {response("200 OK", "", "old")});
  const std::string want = fmt::format("want('x', '{}')\n", site.address("/x"));
  const std::string want_other = fmt::format("want('x', '{}', key='other')\n", site.address("/y"));
  start_core();
  for (const bool is_stopped : {false, true}) {
    const std::string name = is_stopped ? "stopped" : "failed";
    SCOPED_TRACE(name);
    home.write(file(name, "x"), "old");
    write_script("all", want + (is_stopped ? "ctx.log('waits')\nwhile not ctx.stopping: time.sleep(0.001)" : "1/0"));
    const std::string id = create_project(name, "all");
    start(id);
    if (is_stopped) {
      wait_until([&] { return contains(journal(id), "waits"); });
      stop(id);
    }
    EXPECT_EQ(wait_for_end(id), is_stopped ? "stopped None" : "failed plugin.crashed");
    EXPECT_EQ(files(name), is_stopped ? "x: old\n" : "x: old\nx (2): new\n");
    write_script("all", want + want_other);
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
    const std::string new_one = is_stopped ? "x (3)" : "x (2)";
    EXPECT_EQ(files(name), fmt::format("x: old\n{}: new\n", new_one));
    EXPECT_EQ(items(id), fmt::format("'other' 'done' 'x' 3\n'x' 'done' '{}' 3\n", new_one));
  }
}

/// Existing files are recognised although the plug-in waits for one of them before it ends.
TEST_F(Transfers, RecogniseWhilePluginIsFinding) {
  write_script("all",
               "want('x', 'http://127.0.0.1:9/')\nwhile not ctx.query_items(state='done')['items']: time.sleep(0.1)");
  start_core();
  home.write(file("all", "x"), "old");
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
}

}  // namespace
