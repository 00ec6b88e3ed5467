// Several projects that fetch files into one folder.

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <atomic>
#include <map>
#include <thread>

#include "qv_sdk/support/files.hpp"
#include "tests/end_to_end/transfer_fixture.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;

// The fixture for projects that run side by side: it raises the read timeout, so that responses
// may be held back until another project has done its part, and has helpers that run several
// projects together or leave one halfway. A test calls start_core() before it creates or runs a
// project, because the helpers ask the core.
class TransfersOfNeighbours : public Transfers {
 protected:
  /// Starts a core that waits for responses which wait for each other.
  void start_core() {
    // The core must be up before it can be asked for anything. The qualified name picks the
    // function of the base class; without it, this one would call itself.
    Transfers::start_core();
    // A response may be held back here until a second project has made its request or ended. With
    // a shorter limit, the waiting request could time out, and be made again.
    ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  }

  /// Returns a handler that waits until it and its copies have had so many requests.
  static Handler once_asked(int requests, const Handler& respond) {
    // The counter lies behind a shared pointer because handlers are copied: one handler can stand
    // at two addresses, and both copies count down the same number. With 2, the first visit leaves
    // 1 and waits, the second leaves 0, and both go on. The captures are copies, so "respond" may
    // be a temporary.
    return [=, missing = std::make_shared<std::atomic<int>>(requests)](Visit& visit) {
      --*missing;
      // A request beyond the number takes the counter below zero. It goes on at once, and a visit
      // that looks late doesn't miss the zero.
      wait_until([&] { return *missing <= 0; });
      respond(visit);
    };
  }

  // Starts the whole list before it waits for the first, so that the runs overlap. With one id, it
  // is a plain run to the end. The wait follows the order of the list, not the order in which the
  // runs end.
  void run_at_once(const std::vector<std::string>& ids) {
    std::ranges::for_each(ids, [&](const std::string& id) { start(id); });
    for (const std::string& id : ids) {
      EXPECT_EQ(wait_for_end(id), "completed None");
    }
  }

  /// Deletes the projects without their files, restores them, and runs them at once.
  void restore_and_run(std::vector<std::string> ids, const fs::path& folder) {
    // The list is a copy, in which each id gives way to the one that the restoration returns. The
    // caller's list still has the old ids afterwards.
    for (std::string& id : ids) {
      ask("DELETE /api/projects/" + id);
      // A project is restored before the next one is deleted, so the first record in the trash is
      // taken for the one just deleted. With an empty trash, at() throws.
      const std::string record = to_text(objects_in(ask("GET /api/trash")["trash"]).at(0)["id"]);
      id = to_text(ask("POST /api/trash/" + record + "/restore")["id"]);
    }
    // With times an hour back, nothing in the folder looks as if it had just been written when the
    // runs start. The loop doesn't go into subfolders.
    for (const auto& entry : fs::directory_iterator(folder)) {
      fs::last_write_time(entry, fs::file_time_type::clock::now() - std::chrono::hours(1));
    }
    run_at_once(ids);
  }

  /// Waits until the folder has the beginnings of so many files.
  static void wait_until_begun(const fs::path& folder, int count) {
    // A file counts when it has exactly CUT bytes, the size at which the responses pause. It may
    // be renamed or removed between the listing and this question; with an error code, file_size()
    // then returns its largest value, which isn't CUT, and doesn't throw.
    const auto is_begun = [](const auto& entry) {
      std::error_code gone;
      return entry.file_size(gone) == CUT;
    };
    // The folder may not exist before the run has made it. With an error code, the iterator is
    // then the end, the count is 0, and the wait goes on. An iterator can be walked just once, so
    // each look at the folder makes a new one.
    std::error_code not_yet;
    wait_until([&] { return std::ranges::count_if(fs::directory_iterator(folder, not_yet), is_begun) >= count; });
  }

  /// Runs a project until that.
  void run_halfway(const std::string& id, const fs::path& folder, int count = 1) {
    // "count" is for the whole folder, not for this project. If a neighbour has left two
    // beginnings there and this project shall add two, it must be 4.
    start(id);
    wait_until_begun(folder, count);
    // The stop comes after the beginnings are on the disk; a stop before that might leave nothing
    // to go on with.
    stop(id);
    EXPECT_EQ(wait_for_end(id), "stopped None");
  }
};

/// Each project fetches "1.jpg" into one folder, or a folder in it.
TEST_F(Transfers, NamesInSharedFolder) {
  // Four scripts want one name, and each gets other bytes, so the listing of a folder tells whose
  // file has landed under which number.
  for (const char version : std::string("ABCD")) {
    const std::string name(1, version);
    respond("/" + name, {whole_file(version)});
    write_script(name, fmt::format("want('1.jpg', '{}', key='{}')", site.address("/" + name), name));
  }
  write_script("deep", fmt::format("want('album/1.jpg', '{}', key='deep')", site.address("/D")));
  // These two have the address of "A" but keys of their own, so they can only be matched with its
  // file by what was fetched, not by the key.
  for (const char* name : {"same", "twin"}) {
    write_script(name, fmt::format("want('1.jpg', '{}', key='{}')", site.address("/A"), name));
  }
  start_core();
  for (const std::string choice : {"recognise", "refresh", "both"}) {
    SCOPED_TRACE(choice);
    // The project stays after its run, so the following ones meet its records as well as its
    // files.
    const auto run_in = [&](const std::string& folder, const std::string& script) {
      const std::string id = create_project_in(file(choice, folder), script, choice);
      start(id);
      EXPECT_EQ(wait_for_end(id), "completed None");
      return id;
    };
    // "A" takes the plain name and "B" the number 2. "C" works in the subfolder and takes "1.jpg"
    // there; "deep" reaches the same place from the parent folder with "album/1.jpg", and must
    // come to "1 (2).jpg" although its own folder is another one.
    const std::string first = run_in("", "A");
    const std::string second = run_in("", "B");
    run_in("album", "C");
    run_in("", "deep");
    EXPECT_EQ(files(choice), "1 (2).jpg: B\n1.jpg: A\nalbum/1 (2).jpg: D\nalbum/1.jpg: C\n");

    // The name is free on the disk now, but still on record with the first project. So "D", with
    // other bytes, gets the number 3.
    fs::remove(file(choice, "1.jpg"));
    run_in("", "D");
    EXPECT_EQ(files(choice), "1 (2).jpg: B\n1 (3).jpg: D\nalbum/1 (2).jpg: D\nalbum/1.jpg: C\n");
    // The same address as the missing file's: this fetch may have the name that was refused to
    // "D", whatever the choice.
    EXPECT_EQ(items(run_in("", "same")), "'same' 'done' '1.jpg' 200000\n");
    // "1.jpg" is whole again. With "both", the twin gets a copy of its own, and 2 and 3 are taken,
    // so it is number 4; otherwise it shares the file that is there.
    const std::string twin = choice == "both" ? "1 (4).jpg" : "1.jpg";
    EXPECT_EQ(items(run_in("", "twin")), fmt::format("'twin' 'done' '{}' 200000\n", twin));

    const auto remove = [&](const std::string& id) { return repr(ask("DELETE /api/projects/" + id + "?files=true")); };
    // The first project's "1.jpg" is on record with "same" too, so it is kept. The second
    // project's file belongs to nobody else, and goes.
    EXPECT_EQ(remove(first), "{'files_removed': 0, 'files_kept': 1, 'folder_removed': False}");
    EXPECT_EQ(remove(second), "{'files_removed': 1, 'files_kept': 0, 'folder_removed': False}");
    // With "both", there is also "1 (4).jpg", which is listed before "1.jpg". The expected part
    // starts behind it, and fits all three choices.
    EXPECT_THAT(files(choice), HasSubstr("1.jpg: A\nalbum/1 (2).jpg: D\nalbum/1.jpg: C\n"));
  }
}

/// The neighbour's file is whole while its plug-in still looks at it, or is killed by that. It must not be recognised.
TEST_F(Transfers, NeighbourHasFileNotYetOnRecord) {
  respond("/mine", {whole_file('A')});
  respond("/other", {whole_file('B')});
  write_script("other", fmt::format("want('x', '{}', key='other')", site.address("/other")));
  start_core();
  // The hook runs when the body is whole: the first one holds the run in the plug-in for a second,
  // the second one ends the worker there.
  for (const std::string hook : {"time.sleep(1)", "kill_worker()"}) {
    SCOPED_TRACE(hook);
    write_script("mine", fmt::format("want('x', '{}', on_body='{}')", site.address("/mine"), hook));
    const std::string mine = create_project_in(file(hook, ""), "mine", "recognise");
    const std::string other = create_project_in(file(hook, ""), "other", "recognise");
    start(mine);
    // The name appears while the hook is still at work or has just killed the worker. A start
    // before that would find nothing to mistake for its own file.
    wait_until([&] { return exists(file(hook, "x")); });
    start(other);
    EXPECT_EQ(wait_for_end(other), "completed None");
    EXPECT_EQ(files(hook), "x: A\nx (2): B\n");
    // The two hooks end this run differently, so the outcome isn't compared. The wait keeps the
    // run from reaching into the next round, which writes the script anew.
    wait_for_end(mine);
  }
}

/// The neighbour was killed when its file was whole, but still had the name of a partial file. Its next run names it.
TEST_F(TransfersOfNeighbours, NeighbourNamesFileOfKilledRun) {
  respond("/mine", {stall, rest_of_file('A')});
  respond("/other", {whole_file('B')});
  start_core();
  const std::string want = fmt::format("want('x', '{}', on_body='time.sleep(1)')", site.address("/mine"));
  write_script("mine", want);
  const std::string mine = create_project_in(file("all", ""), "mine", "recognise");
  const std::string other = create_project_in(file("all", ""), "other", "recognise");
  run_halfway(mine, file("all", ""));
  // The partial file is the only entry in the folder, so the test finds it without knowing its
  // name.
  const fs::path part = fs::directory_iterator(file("all", ""))->path();
  // The partial file gets the whole body but keeps its name, as if the worker had been killed
  // between the last byte and the renaming. "y" is a file of the person's.
  for (const auto& path : {home.write(part, body('A')), home.write(file("all", "y"), "theirs")}) {
    fs::last_write_time(path, fs::file_time_type::clock::now() - std::chrono::hours(1));
  }

  // The other project knows what the neighbour had left, and that this had no name yet.
  write_script("mine", "while not Path(__file__).with_name('ready').exists(): time.sleep(0.001)\n" + want);
  // The two scripts hand over to each other. This one recognises "y" without needing an answer
  // from its address, which shows that it has looked at the folder; then it creates "ready", for
  // which the neighbour waits. It asks for "x" only when the neighbour's file has that name, and
  // so gets "x (2)".
  write_script("other", fmt::format(R"(
want("y", "http://127.0.0.1:9/")
while not ctx.query_items(state="done")["items"]: time.sleep(0.01)
Path(__file__).with_name("ready").touch()
while not Path("{}").exists(): time.sleep(0.001)
want("x", "{}", key="other")
)",
                                    file("all", "x").string(), site.address("/other")));
  // Each script waits for a step of the other one, so they must run together; one after the other,
  // the first would never end.
  run_at_once({mine, other});
  EXPECT_EQ(files("all"), "x: A\nx (2): B\ny: theirs\n");
}

/// A neighbour was stopped halfway through a file, and the person has saved one of their own with that name since.
TEST_F(TransfersOfNeighbours, NeighbourHasOnlyPartialFile) {
  // The site never sends a whole film. The second project can only complete if it takes the
  // person's file, whose 6 bytes are in its list.
  respond("/film", {stall});
  write_script("film", fmt::format("want('film', '{}')", site.address("/film")));
  start_core();
  const std::string halfway = create_project_in(file("all", ""), "film", "recognise");
  const std::string id = create_project_in(file("all", ""), "film", "recognise");
  run_halfway(halfway, file("all", ""));
  home.write(file("all", "film"), "theirs");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(items(id), "'film' 'done' 'film' 6\n");
  // The project has recognised the file but not fetched it, so even a deletion with files leaves
  // it. The neighbour's partial file may still be there, so only a part of the listing is
  // compared.
  ask("DELETE /api/projects/" + id + "?files=true");
  EXPECT_THAT(files("all"), HasSubstr("film: theirs\n"));
}

/// The first response breaks off, and the second attempt must not fetch the file again beside the neighbour's.
TEST_F(Transfers, NeighbourFetchesFileBetweenAttempts) {
  start_core();
  // The first response is held back for a whole run of the second project.
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  std::map<std::string, std::string> ids;
  for (const char* name : {"first", "second"}) {
    write_script(name, fmt::format("want('x', '{}')", site.address("/x")));
    ids[name] = create_project_in(file("all", ""), name, "recognise");
  }
  // This handler runs the second project from start to end while the first one waits for its
  // response. That project's request is the second, and gets "new". Then one byte of the three
  // that were announced is sent, and the connection ends, which makes the first project try again.
  // The ids must be complete before the first start.
  respond("/x", {[&](Visit& visit) {
                   start(ids["second"]);
                   EXPECT_EQ(wait_for_end(ids["second"]), "completed None");
                   visit.send("HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nn");
                   visit.hang_up();
                 },
                 response("200 OK", "", "new")});
  start(ids["first"]);
  // A second request shows that the handler has started the other project.
  wait_until([&] { return site.requests().size() > 1; });
  EXPECT_EQ(wait_for_end(ids["first"]), "completed None");
  EXPECT_EQ(files("all"), "x: new\n");
}

/// The runs still ask the site whether the files have changed, so no other project has them on record when the deletion
/// begins. One run ends before the deletion comes to its file.
TEST_F(Transfers, NeighbourIsDeletedDuringRefresh) {
  // The handlers keep references to these flags. A map doesn't move its entries when others are
  // added, so the reference to "quick" outlives the insertion of "slow".
  std::map<std::string, std::atomic<bool>> may_end;
  std::map<std::string, std::string> wants;
  for (const std::string name : {"quick", "slow"}) {
    const Handler old = response("200 OK", "Last-Modified: Fri, 04 Jan 1991 00:00:00 GMT\r\n", body('A'));
    // The first request for a file comes from "both", and is answered at once. The second is the
    // refresh by the project that has only this file, and waits for its flag. The date and the
    // bytes are the same, so there is nothing to replace.
    respond("/" + name, {old, [old, &is_due = may_end[name]](Visit& visit) {
                           wait_until([&] { return is_due.load(); });
                           old(visit);
                         }});
    // The inner assignment comes first: the line becomes the script of this name, and is then
    // added to that of "both".
    wants["both"] += wants[name] = fmt::format("want('{}', '{}')\n", name, site.address("/" + name));
  }
  start_core();
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  std::map<std::string, std::string> ids;
  for (const char* name : {"both", "quick", "slow"}) {
    write_script(name, wants[name]);
    start(ids[name] = create_project_in(file("all", ""), name, "refresh"));
    // "both" must have ended before the others start, or their requests could take the first
    // handlers.
    if (name == std::string("both")) {
      EXPECT_EQ(wait_for_end(ids[name]), "completed None");
    }
  }
  // Two requests by "both" and one each by "quick" and "slow": now both refreshes wait for their
  // flags.
  wait_until([&] { return site.requests().size() == 4; });
  // A client of its own, because the answer is due only after "quick" has ended, and waiting for
  // it here would keep the test from setting the flag.
  Client person = core->client();
  person.send_request("DELETE /api/projects/" + ids["both"] + "?files=true");
  std::this_thread::sleep_for(std::chrono::milliseconds(300));  // it waits a moment for those who look at the files
  may_end["quick"] = true;
  EXPECT_EQ(wait_for_end(ids["quick"]), "completed None");
  // Both files are kept: one by the project that has ended meanwhile, the other by the one that is
  // still asking.
  EXPECT_EQ(person.receive().summary(), R"(200 {"files_removed":0,"files_kept":2,"folder_removed":false})");
  may_end["slow"] = true;
  EXPECT_EQ(wait_for_end(ids["slow"]), "completed None");
  EXPECT_EQ(files("all"), "quick: A\nslow: A\n");
}

/// Both projects have planned the same name, which was free.
TEST_F(Transfers, DiscardWhileNeighbourWantsTheName) {
  std::atomic<bool> is_discarded = false;
  // "slow" has asked for its file, and so planned the name, but gets no bytes until the discard is
  // over.
  respond("/slow", {[&](Visit& visit) {
            wait_until([&] { return is_discarded.load(); });
            visit.respond("200 OK", "", "slow");
          }});
  respond("/quick", {[&](Visit& visit) {
            // "quick" isn't answered before "slow" has made its request, so its file can't have
            // landed when "slow" plans.
            wait_until([&] { return !requested_offsets(site, "/slow").empty(); });
            visit.respond("200 OK", "", "quick");
          }});
  for (const char* name : {"slow", "quick"}) {
    write_script(name, fmt::format("want('x', '{0}', key='{1}')", site.address(std::string("/") + name), name));
  }
  start_core();
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  std::map<std::string, std::string> ids;
  for (const char* name : {"slow", "quick"}) {
    start(ids[name] = create_project_in(file("all", ""), name, "recognise"));
  }
  EXPECT_EQ(wait_for_end(ids["quick"]), "completed None");
  EXPECT_EQ(repr(ask("POST /api/projects/" + ids["quick"] + "/items/discard", R"({"keys": ["quick"]})")),
            "{'discarded': 1, 'files_removed': 1, 'files_kept': 0}");
  // The name is free again, so the file must land as "x" and not as "x (2)".
  is_discarded = true;
  EXPECT_EQ(wait_for_end(ids["slow"]), "completed None");
  EXPECT_EQ(files("all"), "x: slow\n");
}

/// Both lists have the file, and there is one.
TEST_F(TransfersOfNeighbours, FetchSameFileAtOnce) {
  struct Case {
    std::string choice;
    std::string address;  ///< of the second project's file; the first one has "/A"
  };
  // The third case has other addresses for the same bytes. In the last one, each project shall
  // have a copy.
  const Case cases[] = {{"recognise", "/A"}, {"refresh", "/A"}, {"recognise", "/A?signed"}, {"both", "/A"}};
  start_core();
  for (const auto& [choice, address] : cases) {
    SCOPED_TRACE(choice + address);
    const fs::path folder = file(choice + address.substr(1), "");
    fs::create_directories(folder);  // or it would go with the last file
    // Both addresses get copies of this handler with one counter, so no body is sent before both
    // projects have asked. Neither can find the other's file beforehand.
    const Handler respond_to_both = once_asked(2, whole_file('A'));
    std::vector<std::string> ids;
    for (const std::string& each : {std::string("/A"), address}) {
      respond(each, {respond_to_both});
      write_script(each.substr(1), fmt::format("want('x', '{}')", site.address(each)));
      ids.push_back(create_project_in(folder, each.substr(1), choice));
    }
    run_at_once(ids);
    // Either project may have got the plain name, so the lists aren't compared here.
    if (choice == "both") {
      EXPECT_EQ(files(folder.string()), "x: A\nx (2): A\n");
      continue;
    }
    EXPECT_EQ(items(ids[0]) + items(ids[1]), "'x' 'done' 'x' 200000\n'x' 'done' 'x' 200000\n");
    // The file is still on record with the second project after the first deletion, and goes with
    // the last project that has it.
    ask("DELETE /api/projects/" + ids[0] + "?files=true");
    EXPECT_EQ(files(folder.string()), "x: A\n");
    ask("DELETE /api/projects/" + ids[1] + "?files=true");
    EXPECT_EQ(files(folder.string()), "");
  }
}

/// Titles repeat, and each project numbers them by its own list.
TEST_F(TransfersOfNeighbours, FetchSameFileAtOnceUnderOtherNumber) {
  // "/A" and "/B" are told apart by the character behind the slash. Three requests must be in
  // before the first is answered: two by "both" and one by "one".
  const Handler at_once = once_asked(3, [](Visit& visit) { whole_file(visit.request().target[1])(visit); });
  respond("/A", {at_once});
  respond("/B", {at_once});
  const std::string want_b = fmt::format("want('x', '{}', key='b')", site.address("/B"));
  write_script("both", fmt::format("want('x', '{}', key='a')\n", site.address("/A")) + want_b);
  write_script("one", want_b);
  start_core();
  const std::string both = create_project_in(file("all", ""), "both", "recognise");
  const std::string one = create_project_in(file("all", ""), "one", "recognise");
  run_at_once({both, one});
  // The item "b" must have the same name and size in both lists, though it is the second "x" in
  // one and the first in the other. So the folder has two files, not three.
  EXPECT_THAT(items(both), testing::EndsWith(items(one)));
  EXPECT_EQ(std::distance(fs::directory_iterator(file("all", "")), {}), 2);
}

/// The neighbour's plug-in drops the file after the other project has fetched the same.
TEST_F(TransfersOfNeighbours, NeighbourDropsSameFile) {
  // This mark lies outside the shared folder, or it would be listed there.
  const fs::path both_are_whole = home.path() / "both-are-whole";
  // The hook is a single Python expression: iter() calls exists() until it returns True, with a
  // pause of 10 ms in between, and the tuple's second element, the Drop(), is the result.
  write_script("drops", fmt::format("want('x', '{}', on_body='([time.sleep(0.01) for _ in iter(Path(\"{}\").exists, "
                                    "True)], Drop())[1]')",
                                    site.address("/x"), both_are_whole.string()));
  write_script("keeps", fmt::format("want('x', '{}')", site.address("/x")));
  // The first request is answered when the second is in, and the second when the neighbour's file
  // has its name. The pause gives "keeps" time to deal with its own whole file before the mark
  // lets the neighbour drop the file.
  respond("/x", {[&](Visit& visit) {
                   wait_until([&] { return site.requests().size() == 2; });
                   whole_file('A')(visit);
                 },
                 [&](Visit& visit) {
                   wait_until([&] { return exists(file("all", "x")); });
                   whole_file('A')(visit);
                   std::this_thread::sleep_for(std::chrono::milliseconds(300));
                   home.write(both_are_whole, "");
                 }});
  start_core();
  const std::string drops = create_project_in(file("all", ""), "drops", "recognise");
  const std::string keeps = create_project_in(file("all", ""), "keeps", "recognise");
  start(drops);
  // The handlers go by the order of requests, so that of "drops" must be in before "keeps" starts.
  wait_until([&] { return site.requests().size() == 1; });
  run_at_once({keeps, drops});
  EXPECT_EQ(items(drops) + items(keeps), "'x' 'filtered' None None\n'x' 'done' 'x' 200000\n");
  EXPECT_EQ(files("all"), "x: A\n");
}

/// The neighbour was killed when the file had landed. Its next run drops the file, which another project has recognised
/// meanwhile.
TEST_F(TransfersOfNeighbours, NeighbourDropsRecognisedFile) {
  respond("/x", {whole_file('A')});
  // The worker is killed in the hook, when "x" is on the disk but the run hasn't reported it.
  write_script("drops", fmt::format("want('x', '{}', on_body='kill_worker()')", site.address("/x")));
  write_script("keeps", fmt::format("want('x', '{}')", site.address("/x")));
  start_core();
  const std::string drops = create_project_in(file("all", ""), "drops", "recognise");
  const std::string keeps = create_project_in(file("all", ""), "keeps", "recognise");
  start(drops);
  EXPECT_EQ(wait_for_end(drops), "crashed run.worker_crashed");
  run_at_once({keeps});
  // Still the one request of the killed run: "keeps" has recognised the file without asking the
  // site.
  EXPECT_EQ(site.requests().size(), 1);
  write_script("drops", fmt::format("want('x', '{}', on_body='Drop()')", site.address("/x")));
  run_at_once({drops});
  EXPECT_EQ(items(drops) + items(keeps), "'x' 'filtered' None None\n'x' 'done' 'x' 200000\n");
  EXPECT_EQ(files("all"), "x: A\n");
}

/// A project is stopped halfway through a file, and another one fetches a file of that name before the first goes on.
TEST_F(TransfersOfNeighbours, NeighbourFetchesFileBetweenRuns) {
  struct Case {
    std::string choice;
    std::string key;  ///< of the neighbour's file; the first project has "x"
    std::string address;
    std::string files;
    std::string offsets;  ///< of the requests for the first project's file
  };
  // At "/A", the neighbour's own request counts too: the second 0 of the first case is the
  // neighbour's, and the first project then needs none. With "?signed", only the first project
  // asks at "/A", and goes on at 84464. With "/B", its second 0 means that it begins again.
  const Case cases[] = {
      {"recognise", "x", "/A", "x: A\n", "0 0"},
      {"recognise", "x", "/A?signed", "x: A\n", "0 84464"},
      {"both", "x", "/A?signed", "x: A\nx (2): A\n", "0 84464"},
      {"refresh", "y", "/B", "x: B\nx (2): A\n", "0 0"},
      {"refresh", "x", "/B", "x: B\nx (2): A\n", "0 0"},
  };
  start_core();
  respond("/A?signed", {whole_file('A')});
  respond("/B", {whole_file('B')});
  std::size_t seen = 0;
  for (const auto& [choice, key, address, expected, offsets] : cases) {
    const std::string name = fmt::format("{}, {}, {}", choice, key, address.substr(1));
    SCOPED_TRACE(name);
    const fs::path folder = file(name, "");
    // The neighbour replaces this older file by its own, and the first project must then take "x
    // (2)".
    if (choice == "refresh") {
      home.write(folder / "x", "older");  // which no project has on record
    }
    // The first request stalls. The second gets the whole file or only the rest, depending on
    // where it is expected to begin.
    respond("/A", {stall, offsets == "0 0" ? whole_file('A') : rest_of_file('A')});
    write_script("first", fmt::format("want('x', '{}')", site.address("/A")));
    write_script("second", fmt::format("want('x', '{}', key='{}')", site.address(address), key));
    const std::string first = create_project_in(folder, "first", choice);
    const std::string second = create_project_in(folder, "second", choice);
    run_halfway(first, folder);
    run_at_once({second});
    run_at_once({first});
    EXPECT_EQ(files(folder.string()), expected);
    // The offsets of earlier cases come first in the text, and "seen" skips them with the space
    // behind them. After "0 0" it is 4, so "0 0 0 84464" leaves "0 84464".
    EXPECT_EQ(requested_offsets(site, "/A").substr(seen), offsets);
    seen = requested_offsets(site, "/A").size() + 1;
  }
}

/// While a film is on its way, a neighbour fetches another one of that name, and the person moves that out.
TEST_F(TransfersOfNeighbours, NeighbourHasFreeNameOnRecord) {
  struct Case {
    std::string choice;
    std::string key;  ///< of the neighbour's film; the first project has "x"
  };
  const Case cases[] = {{"recognise", "y"}, {"refresh", "x"}, {"both", "y"}};
  start_core();
  respond("/B", {whole_file('B')});
  write_script("film", fmt::format("want('x', '{}')", site.address("/A")));
  for (const auto& [choice, key] : cases) {
    SCOPED_TRACE(choice);
    std::atomic<bool> has_moved = false;
    // The flag lives for one round only. The handler may refer to it because the round doesn't end
    // before the film has.
    respond("/A", {[&](Visit& visit) {
              visit.send(response_head(TAG) + body('A').substr(0, CUT));
              wait_until([&] { return has_moved.load(); });
              visit.send(body('A').substr(CUT));
            }});
    write_script("other", fmt::format("want('x', '{}', key='{}')", site.address("/B"), key));
    const std::string film = create_project_in(file(choice, ""), "film", choice);
    const std::string other = create_project_in(file(choice, ""), "other", choice);
    start(film);
    wait_until_begun(file(choice, ""), 1);
    run_at_once({other});
    // Now "x" is free on the disk, but still on the neighbour's record, so the film must become "x
    // (2)".
    fs::rename(file(choice, "x"), home.path() / (choice + "-moved"));
    has_moved = true;
    EXPECT_EQ(wait_for_end(film), "completed None");
    EXPECT_EQ(items(film), "'x' 'done' 'x (2)' 200000\n");
  }
}

/// Two projects want two films with one title, in opposite orders.
TEST_F(TransfersOfNeighbours, GoOnWithFilmsOfOneTitle) {
  std::map<char, std::string> wants;
  for (const char version : std::string("AB")) {
    const std::string target = std::string("/") + version;
    // Each film stalls once for each project, and is whole from the third request on.
    respond(target, {stall, stall, whole_file(version)});
    wants[version] = fmt::format("want('x', '{}', key='{}')\n", site.address(target), version);
  }
  write_script("first", wants['A'] + wants['B']);
  write_script("second", wants['B'] + wants['A']);
  start_core();
  const std::string first = create_project_in(file("all", ""), "first", "recognise");
  const std::string second = create_project_in(file("all", ""), "second", "recognise");
  run_halfway(first, file("all", ""), 2);
  // The first project's two beginnings still lie there, so the second one's make four.
  run_halfway(second, file("all", ""), 4);
  run_at_once({first});
  run_at_once({second});
  // Nothing is left of the four beginnings, and the second project shares the first one's files
  // although its list begins with "B".
  EXPECT_EQ(files("all"), "x: A\nx (2): B\n");
  EXPECT_EQ(items(first), items(second));
}

/// No project has on record what lies there, and many files have one title.
TEST_F(TransfersOfNeighbours, RunRestoredProjectsAtOnce) {
  start_core();
  for (const char version : std::string("AB")) {
    const std::string name(1, version);
    std::string wants;
    // Names alternate between "0" and "1", so a project has 20 files of each title. Each body is
    // its own address, such as "/A7", so a file that is swapped or overwritten shows in the
    // listing.
    for (int number = 0; number < 40; ++number) {
      const std::string target = fmt::format("/{}{}", name, number);
      respond(target, {response("200 OK", "", target)});
      wants += fmt::format("want('{}', '{}', key='{}')\n", number % 2, site.address(target), number);
    }
    write_script(name, wants);
  }
  for (const std::string choice : {"recognise", "refresh"}) {
    SCOPED_TRACE(choice);
    std::vector<std::string> ids;
    for (const char* script : {"A", "B"}) {
      ids.push_back(create_project_in(file(choice, ""), script, choice));
      // The first runs come one after the other, which settles the numbers before the projects run
      // together.
      run_at_once({ids.back()});
    }
    const std::string before = files(choice);
    restore_and_run(ids, file(choice, ""));
    EXPECT_EQ(files(choice), before);
  }
}

/// Each project gets other addresses for the same files.
TEST_F(TransfersOfNeighbours, RunRestoredProjectsWithSignedAddresses) {
  start_core();
  std::vector<std::string> ids;
  for (const std::string script : {"first", "second"}) {
    std::string wants;
    for (int number = 0; number < 80; ++number) {
      // The query differs between the scripts, but the body is just the number, so both projects
      // want the same 80 files.
      const std::string target = fmt::format("/{}?{}", number, script);
      respond(target, {response("200 OK", "", std::to_string(number))});
      wants += fmt::format("want('{}', '{}')\n", number, site.address(target));
    }
    write_script(script, wants);
    ids.push_back(create_project_in(file("all", ""), script, "recognise"));
    run_at_once({ids.back()});
  }
  const std::string before = files("all");
  restore_and_run(ids, file("all", ""));
  EXPECT_EQ(files("all"), before);
}

/// No project has the older files on record.
TEST_F(TransfersOfNeighbours, RefreshDifferentFilesAtOnce) {
  std::vector<std::string> ids;
  start_core();
  for (const char version : std::string("AB")) {
    const std::string name(1, version);
    respond("/" + name, {whole_file(version)});
    std::string wants;
    for (int number = 0; number < 20; ++number) {
      wants += fmt::format("want('{}', '{}')\n", number, site.address("/" + name));
      // The second round writes the older files again, which does no harm, as no project has run
      // yet.
      fs::last_write_time(home.write(file("all", std::to_string(number)), "older"),
                          fs::file_time_type::clock::now() - std::chrono::hours(1));
    }
    write_script(name, wants);
    ids.push_back(create_project_in(file("all", ""), name, "refresh"));
  }
  run_at_once(ids);
  for (std::size_t i = 0; i < ids.size(); ++i) {
    // The limit is above the 20 items, so one answer has the whole list.
    const auto list = objects_in(ask("GET /api/projects/" + ids[i] + "/items?limit=100")["items"]);
    EXPECT_EQ(list.size(), 20);
    for (const JsonObject& item : list) {
      const std::string path = to_text(item["path"]);
      // Either project may have got the plain name. What counts is that each path on a project's
      // record leads to its own bytes: "A" for the first project, "B" for the second.
      EXPECT_EQ(qv_sdk::read_file(file("all", path)), body("AB"[i])) << path;
    }
  }
}

/// Neither project takes the new version of the other for an edit.
TEST_F(TransfersOfNeighbours, RefreshSameFileAtOnce) {
  respond("/x", {response("200 OK", "", "older")});
  write_script("x", fmt::format("want('x', '{}')", site.address("/x")));
  start_core();
  std::vector<std::string> ids;
  for (int i = 0; i < 2; ++i) {
    ids.push_back(create_project_in(file("all", ""), "x", "refresh"));
    run_at_once({ids.back()});
  }
  // Both refreshes must have asked before either gets the new version, so that one replaces the
  // file while the other is still fetching.
  respond("/x", {once_asked(2, whole_file('A'))});
  run_at_once(ids);
  EXPECT_EQ(files("all"), "x: A\n");
  for (const std::string& id : ids) {
    EXPECT_EQ(items(id), "'x' 'done' 'x' 200000\n");
    EXPECT_THAT(journal(id), testing::Not(HasSubstr("left_alone")));
  }
}

/// What a neighbour has fetched from the same address is recognised without a request.
TEST_F(Transfers, RecogniseFilesOfNeighbour) {
  std::map<std::string, std::string> ids;
  // Both items of a script have the title "x": the first is the same for all scripts, the second
  // comes from the script's own address.
  for (const auto& [script, target] : std::map<std::string, std::string>{
           {"first", "/A"}, {"same", "/A"}, {"signed", "/A?signed"}, {"other-site", "/C"}}) {
    respond(target, {whole_file(target[1])});
    write_script(script, fmt::format("want('x', '{}', key='1')\nwant('x', '{}', key='2')", site.address("/B"),
                                     site.address(target)));
  }
  respond("/B", {whole_file('B')});
  // Replaces the handler from the loop: these 9 bytes are the beginning of the file at "/A", which
  // must not be enough to recognise it.
  respond("/C", {response("200 OK", "", body('A').substr(0, 9))});
  start_core();
  const auto run = [&](const std::string& script, const std::string& choice = "recognise") {
    start(ids[script] = create_project_in(file("all", ""), script, choice));
    EXPECT_EQ(wait_for_end(ids[script]), "completed None");
    return items(ids[script]);
  };
  run("first");
  // The second item was "x (2)". It is renamed through the core, so that its record goes along,
  // and that number is free again.
  ask("POST /api/projects/" + ids["first"] + "/items/rename", R"({"key": "2", "name": "renamed"})");
  ASSERT_EQ(status, 200);
  const std::size_t requests_before = site.requests().size();
  EXPECT_EQ(run("same"), "'1' 'done' 'x' 200000\n'2' 'done' 'renamed' 200000\n");
  EXPECT_EQ(site.requests().size(), requests_before);
  // The address is new here, so requests aren't counted, but no further copy may appear.
  EXPECT_EQ(run("signed"), "'1' 'done' 'x' 200000\n'2' 'done' 'renamed' 200000\n");
  EXPECT_EQ(run("other-site"), "'1' 'done' 'x' 200000\n'2' 'done' 'x (2)' 9\n");
  EXPECT_EQ(files("all"), "renamed: A\nx: B\nx (2): A0000000A\n");

  // The edited file must stay. The new project gets its own copy of "B", with the number 3,
  // because 2 went to the other site's file.
  home.write(file("all", "x"), "edited");
  run("same", "refresh");
  EXPECT_EQ(files("all"), "renamed: A\nx: edited\nx (2): A0000000A\nx (3): B\n");
}

}  // namespace
