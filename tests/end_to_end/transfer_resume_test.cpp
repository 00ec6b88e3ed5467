// Files that an interrupted run has left, and those that a person discards while a run fetches them.

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <atomic>
#include <csignal>
#include <map>
#include <ranges>
#include <regex>
#include <set>

#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/split.hpp"
#include "tests/end_to_end/transfer_fixture.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;

// Three projects share the same steps: bring five downloads to 150000 bytes, interrupt, change
// what the site and the folder hold, and run again. After a stop, the plug-in asks for its files
// again; after a kill, its script is empty and the run is started with "resume", so the files can
// come only from what the ledger has kept.
TEST_F(Transfers, ResumeAfterStopOrKill) {
  const std::vector<std::string> partial_files = {"big", "elsewhere", "taken", "vanished", "weak"};
  const Handler silence = [](Visit& visit) { visit.wait(std::chrono::minutes(1)); };
  // The process ID is written first, for kill_worker. "elsewhere" is wanted without a cookie,
  // which shows later in its request.
  const std::string lines = fmt::format(R"(
Path(__file__).with_name("pid").write_text(str(os.getpid()))
for name in ("big", "taken", "vanished", "weak", "queued"):
 want(name, "{0}/" + name, transport=HttpTransport(cookies="secret"))
want("elsewhere", "{0}/elsewhere")
)",
                                        site.address(""));
  const auto kill_worker = [&] {
    const pid_t worker = std::stoi(qv_sdk::read_file(home.path() / "install/plugins/site/pid"));
    kill(worker, SIGKILL);
    // Signal 0 only asks whether the process exists. The wait matters, as a worker that still runs
    // could write to the files that the test is about to change.
    wait_until([&] { return kill(worker, 0) != 0; });
  };
  struct Case {
    std::string name;
    std::function<void(const std::string& project)> interrupt;
    bool resumes;
  };
  const std::vector<Case> cases = {
      {"stopped",
       [&](const std::string& id) {
         // The connections are stalled and the read timeout is 60 seconds, so a stop that waited
         // for reads to end would far exceed this limit.
         const auto before = std::chrono::steady_clock::now();
         stop(id);
         EXPECT_EQ(wait_for_end(id), "stopped None");
         EXPECT_LT(std::chrono::steady_clock::now() - before, std::chrono::milliseconds(1500));
       },
       false},
      {"worker killed",
       [&](const std::string& id) {
         kill_worker();
         EXPECT_EQ(wait_for_end(id), "crashed run.worker_crashed");
       },
       true},
      {"core killed",
       [&](const std::string&) {
         // The worker is a process of its own and may outlive the core, so it is killed
         // separately, before a new core starts on the same folders.
         kill(core->process.id(), SIGKILL);
         core->process.wait();
         kill_worker();
         start_core();
       },
       true},
  };
  start_core();
  for (const auto& [name, interrupt, resumes] : cases) {
    SCOPED_TRACE(name);
    // Keeps the stalled downloads from timing out and trying again before the interruption.
    ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
    for (const std::string& one : partial_files) {
      respond("/" + one, {stall});
    }
    // Like the other downloads it leaves 150000 bytes, but a weak tag doesn't promise equal bytes,
    // so this one has to start over.
    respond("/weak", {[](Visit& visit) {
              visit.send(response_head("ETag: W/\"A\"\r\n") + body('A').substr(0, CUT));
              visit.wait(std::chrono::minutes(1));
            }});
    respond("/queued", {silence});
    write_script("all", lines);
    const std::string id = create_project(name, "all");
    start(id);
    for (const std::string& one : partial_files) {
      const fs::path part = file(name, one + ".part");
      // Waiting for the exact size makes the later offset certain: 150000 - 65536 = 84464. An
      // interruption before that would leave less.
      wait_until([&] { return exists(part) && fs::file_size(part) == CUT; });
    }
    const fs::path state = home.path() / "install/projects" / id / "plugins/site";
    EXPECT_FALSE(fs::is_empty(state));
    // The ledger holds what a later run needs, the cookie among it, so only the owner may read it
    // and the cookie mustn't appear in plain text.
    for (const auto& entry : fs::directory_iterator(state)) {
      EXPECT_EQ(entry.status().permissions(), fs::perms::owner_read | fs::perms::owner_write);
      EXPECT_THAT(qv_sdk::read_file(entry), testing::Not(HasSubstr("secret")));
    }
    interrupt(id);

    for (const std::string& one : partial_files) {
      respond("/" + one, {rest_of_file('A')});
    }
    respond("/moved", {rest_of_file('A')});
    // None of these has a part that could be continued: one has a weak tag, one loses its part
    // below, and one never got a byte.
    for (const char* anew : {"/weak", "/vanished", "/queued"}) {
      respond(anew, {whole_file('A')});
    }
    fs::remove(file(name, "vanished.part"));
    // A comparison of sizes alone would take this file for the finished download. It must stay as
    // it is, and ours becomes "taken (2)".
    home.write(file(name, "taken"), body('B'));  // somebody else's, with the size that ours will have
    // The key stays the same while the address changes, so the part from /elsewhere must be
    // continued from /moved.
    write_script("all", resumes ? "" : std::regex_replace(lines, std::regex("/elsewhere"), "/moved"));
    const std::size_t requests_before = site.requests().size();
    start(id, resumes ? R"({"resume": true})" : "");
    EXPECT_EQ(wait_for_end(id), "completed None");
    EXPECT_EQ(files(name), "big: A\nelsewhere: A\nqueued: A\ntaken: B\ntaken (2): A\nvanished: A\nweak: A\n");
    // Six are the five partial files and the queued one. After a stop, the plain start takes
    // nothing up by itself, so the line must be missing.
    EXPECT_EQ(contains(journal(id), "transfer.resumed {'count': 6}"), resumes);
    for (const auto& entry : fs::directory_iterator(state)) {
      EXPECT_EQ(entry.file_size(), 0) << "the ledger still has a file";
    }

    // Downloads may overlap, so the order of requests isn't fixed; the set sorts them. Range and
    // If-Range stand together, as in bytes=84464-"A", and two spaces mean that neither was sent.
    std::set<std::string> requests;
    for (const LoopbackSite::Request& request : site.requests() | std::views::drop(requests_before)) {
      requests.insert(fmt::format("{} {}{} {}", request.target, request.header("range"), request.header("if-range"),
                                  request.header("cookie")));
    }
    EXPECT_THAT(requests, testing::ElementsAre("/big bytes=84464-\"A\" secret",
                                               std::string(resumes ? "/elsewhere" : "/moved") + " bytes=84464-\"A\" ",
                                               "/queued  secret", "/taken bytes=84464-\"A\" secret",
                                               "/vanished  secret", "/weak  secret"));
  }
}

/// Many sites sign their addresses, which expire after an hour.
TEST_F(Transfers, ResumeWithNewAddressAndName) {
  // With one connection to the host, the three slow files hold up "lost" and "photo", so the old
  // address hasn't been asked when the run is stopped.
  write_manifest(R"(, "hosts": [{"mask": "127.0.0.1", "connections": 1}])");
  start_core();
  for (const std::string pause : {"0", "0.5"}) {  // before the old address has failed, and after
    respond("/slow", {stall});
    write_script("album", fmt::format(R"(
for name in ("first", "second", "third"):
 want(name, "{0}/slow")
want("lost", "{0}/old")
want("photo", "{0}/old")
)",
                                      site.address("")));
    const std::string id = create_project("after " + pause, "album");
    start(id);
    // "photo" is wanted last, so once it is listed the others are on record, too.
    wait_until([&] { return contains(items(id), "photo"); });
    stop(id);
    EXPECT_EQ(wait_for_end(id), "stopped None");

    // Three files of 50 ms over one connection take about 150 ms. A pause of 0 therefore brings
    // the new address while the old one still waits, and 0.5 seconds leave time for it to fail
    // with 403 first.
    respond("/slow", {[](Visit& visit) {
              visit.wait(std::chrono::milliseconds(50));
              visit.respond("200 OK", "", "slow");
            }});
    respond("/old", {response("403 Forbidden")});
    respond("/new", {response("200 OK", "", "a photo")});
    write_script("album",
                 fmt::format("time.sleep({})\nwant('new/photo', '{}', key='photo')", pause, site.address("/new")));
    start(id, R"({"resume": true})");
    EXPECT_EQ(wait_for_end(id), "completed None");
    // The key leads to the same item, so its row takes the new name; 7 is the length of "a photo".
    EXPECT_THAT(items(id), HasSubstr("'photo' 'done' 'new/photo' 7\n"));
    EXPECT_THAT(files("after " + pause), HasSubstr("new/photo: a photo\n"));
    // The failure of "photo" mustn't be reported, even if its old address failed before the
    // plug-in named a new one. Nobody renews "lost", so its failure is.
    EXPECT_THAT(journal(id), testing::AllOf(HasSubstr("'key': 'lost'"), testing::Not(HasSubstr("'key': 'photo'"))));
  }
}

/// The plug-in logs in again. Without the new login, the site sends a web page.
TEST_F(Transfers, ResumeWithNewLogin) {
  // The text starts with a line break, so it can follow the line that sets names and login, or any
  // other statement.
  const std::string lines = fmt::format(R"(
for name in names:
 want(name, "{0}/" + name, transport=HttpTransport(cookies=login))
)",
                                        site.address(""));
  start_core();
  for (const bool knows_old_login : {true, false}) {
    SCOPED_TRACE(knows_old_login);
    const std::string name = knows_old_login ? "known" : "forgotten";
    for (const char* target : {"/again.png", "/left.png"}) {
      respond(target, {stall});
    }
    write_script("all", "names, login = ('again.png', 'left.png'), 'old'" + lines);
    const std::string id = create_project(name, "all");
    start(id);
    wait_until([&] { return exists(file(name, "again.png.part")) && exists(file(name, "left.png.part")); });
    stop(id);
    EXPECT_EQ(wait_for_end(id), "stopped None");
    if (!knows_old_login) {
      // The core keeps running. The outcome must be the same whether the old login can still be
      // used or not.
      fs::remove(home.path() / ".config/quivane/secrets.key");
    }

    for (const char* target : {"/again.png", "/left.png"}) {
      // The rest comes only for the new cookie. Anything else gets a page with status 200, which
      // must not replace or complete a .png file.
      respond(target, {[](Visit& visit) {
                visit.request().header("cookie") == "new"
                    ? rest_of_file('A')(visit)
                    : visit.respond("200 OK", "Content-Type: text/html\r\n", "<html>");
              }});
    }
    const std::size_t requests_before = site.requests().size();
    // The pause gives the resumed downloads time to start before the plug-in wants again.png with
    // its new login. It then waits for the finished file, so that the crash ends the run after one
    // file has landed and while the other is still a part.
    write_script("all", fmt::format(R"(
import os
names, login = ('again.png',), 'new'
time.sleep(0.2){}
while not os.path.exists('{}'):
 time.sleep(0.01)
raise ValueError)",
                                    lines, file(name, "again.png").string()));
    start(id, R"({"resume": true})");
    EXPECT_EQ(wait_for_end(id), "failed plugin.crashed");
    // A crash of the plug-in must not cost left.png its part, although the site wouldn't have sent
    // the rest without the new login.
    EXPECT_EQ(files(name), "again.png: A\nleft.png.part: broken\n");
    const std::vector<LoopbackSite::Request> requests = site.requests();
    ASSERT_EQ(requests.size() - requests_before, 2);
    EXPECT_EQ(requests[requests_before].target, "/again.png");

    // The site still sends a rest and not a whole file, so left.png can only become complete if
    // the part was kept and is continued.
    write_script("all", "names, login = ('left.png',), 'new'" + lines);
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
    EXPECT_EQ(files(name), "again.png: A\nleft.png: A\n");
    for (const auto& entry : fs::directory_iterator(home.path() / "install/projects" / id / "plugins/site")) {
      EXPECT_EQ(entry.file_size(), 0) << "the ledger still has a file";
    }
  }
}

/// The core has no record of the file, since the run was killed, and the next run fetches another file of that name
/// first.
TEST_F(Transfers, ResumeKeepsNameOfFile) {
  respond("/first", {whole_file('A')});
  respond("/other", {whole_file('B')});
  // The closing bracket is left out, so that the first run can add on_body and the second can end
  // the call.
  const std::string first = "want('same', '" + site.address("/first") + "', key='first'";
  write_script("all", first + ", on_body='kill_worker()')");
  start_core();
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "crashed run.worker_crashed");
  // "other" asks for the name first and gets a head start of 0.2 seconds. The name must still go
  // to the file that the killed run left, so B has to take another one.
  write_script("all", "want('same', '" + site.address("/other") + "', key='other')\ntime.sleep(0.2)\n" + first + ")");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(files("all"), "same: A\nsame (3): B\n");
  EXPECT_EQ(items(id), "'first' 'done' 'same' 200000\n'other' 'done' 'same (3)' 200000\n");
}

/// The next run doesn't fetch the file again.
TEST_F(Transfers, DiscardDuringDownload) {
  std::atomic<bool> is_discarded = false;
  // Holds the download at 150000 bytes until the discard has been answered, and then sends the
  // rest, so the worker gets the complete file after the person has refused it.
  respond("/film", {[&](Visit& visit) {
            visit.send(response_head(TAG) + body('A').substr(0, CUT));
            wait_until([&] { return is_discarded.load(); });
            visit.send(body('A').substr(CUT));
          }});
  respond("/other", {whole_file('B')});
  write_script("films",
               fmt::format("want('film', '{}')\nwant('other', '{}')", site.address("/film"), site.address("/other")));
  start_core();
  const std::string id = create_project("all", "films");
  start(id);
  // "other" has landed by then, so the discard meets one finished file and one in the middle of
  // its download.
  wait_until(
      [&] { return exists(file("all", "film.part")) && ask("GET /api/projects/" + id)["run"]["landed"] == Json(1); });
  EXPECT_EQ(to_text(ask("POST /api/projects/" + id + "/items/discard", R"({"keys": ["film"]})")["discarded"]), "1");
  is_discarded = true;
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(items(id), "'film' 'discarded' None None\n'other' 'done' 'other' 200000\n");
  EXPECT_EQ(files("all"), "other: B\n");

  // The site would now send the film without waiting. That it doesn't appear is due to the discard
  // being remembered.
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(files("all"), "other: B\n");
  EXPECT_THAT(journal(id), HasSubstr("transfer.left_out {'count': 1}\n"));
}

/// A neighbour has the file, too, so it stays. The worker is killed before it can forget what it has refreshed.
TEST_F(Transfers, DiscardInKilledRun) {
  std::atomic<bool> is_discarded = false;
  // The first request gets "old" at once, and the next is held until the discard is done, so the
  // refresh ends after it.
  respond("/x", {response("200 OK", "", "old"), [&](Visit& visit) {
                   wait_until([&] { return is_discarded.load(); });
                   visit.respond("200 OK", "", "newer");
                 }});
  respond("/y", {stall});
  const std::string want = fmt::format("want('x', '{}')\n", site.address("/x"));
  write_script("one", want);
  write_script("other", want);
  start_core();
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  std::map<std::string, std::string> ids;
  for (const char* name : {"one", "other"}) {
    // "one" fetches the file and "other" then finds it in the shared folder, without a request of
    // its own.
    start(ids[name] = create_project_in(file("all", ""), name, "recognise"));
    EXPECT_EQ(wait_for_end(ids[name]), "completed None");
  }
  ask("PATCH /api/projects/" + ids["other"], R"({"settings": {"on_existing": "refresh"}})");
  // y stalls and keeps the worker alive, so that it can be killed after x has been replaced.
  write_script("other",
               want + fmt::format("Path(__file__).with_name('pid').write_text(str(os.getpid()))\nwant('y', '{}')",
                                  site.address("/y")));
  start(ids["other"]);
  // One request came from the first project, and this run adds one for x and one for y, which
  // makes 3. By then the process ID has been written, too, as that comes before y.
  wait_until([&] { return site.requests().size() == 3; });
  EXPECT_EQ(repr(ask("POST /api/projects/" + ids["other"] + "/items/discard", R"({"keys": ["x"]})")),
            "{'discarded': 1, 'files_removed': 0, 'files_kept': 1}");
  is_discarded = true;
  // The refreshed file must still arrive, because the neighbour uses it. The kill comes right
  // after that.
  wait_until([&] { return qv_sdk::read_file(file("all", "x")) == "newer"; });
  kill(std::stoi(qv_sdk::read_file(home.path() / "install/plugins/site/pid")), SIGKILL);
  EXPECT_EQ(wait_for_end(ids["other"]), "crashed run.worker_crashed");

  write_script("other", want);
  start(ids["other"]);
  EXPECT_EQ(wait_for_end(ids["other"]), "completed None");
  // The 3 is the length of "old": the row keeps the size from before the discard, while the file
  // has the 5 bytes of "newer".
  EXPECT_THAT(items(ids["other"]), HasSubstr("'x' 'discarded' None 3\n"));
  EXPECT_THAT(files("all"), HasSubstr("x: newer\n"));
}

/// The person discards the file while the plug-in looks at it, and then the plug-in is killed.
TEST_F(Transfers, DiscardBeforeFileIsOnRecord) {
  respond("/x", {whole_file('A')});
  // iter calls exists until it returns True, so the hook sleeps in steps of 10 ms until the file
  // "thrown" appears, and then kills the worker.
  write_script("all",
               fmt::format("want('x', '{}', on_body='[time.sleep(0.01) for _ in iter(Path(\"{}\").exists, True)], "
                           "kill_worker()')",
                           site.address("/x"), (home.path() / "thrown").string()));
  start_core();
  const std::string id = create_project("all", "all");
  start(id);
  // Here the file has its final name while its item is still active, which is the moment that the
  // test is about.
  wait_until([&] { return exists(file("all", "x")) && contains(items(id), "'active'"); });
  ask("POST /api/projects/" + id + "/items/discard", R"({"keys": ["x"]})");
  // Lets the hook go on to the kill. It must come after the discard has been answered, or the
  // worker could die first.
  home.write("thrown", "");
  EXPECT_EQ(wait_for_end(id), "crashed run.worker_crashed");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  // The next run has to remove the file that the killed one left, and not fetch it again.
  EXPECT_EQ(files("all"), "");
  EXPECT_EQ(items(id), "'x' 'discarded' None None\n");
}

}  // namespace
