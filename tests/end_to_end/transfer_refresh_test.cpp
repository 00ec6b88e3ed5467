// Files that are replaced when the site has a newer version, unless a person has edited them.

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <map>

#include "qv_core/storage/project_db.hpp"
#include "tests/end_to_end/transfer_fixture.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;

/// Without "refresh", nothing that the project has is requested again.
TEST_F(Transfers, RefreshOfFetchedFiles) {
  // Each name stands for one thing that can happen to a file in a refresh. They are in
  // alphabetical order, like the listings below.
  const std::vector<std::string> names = {"beside",     "changed", "cut",     "dropped", "filtered", "gone",
                                          "logged-out", "moved",   "removed", "same",    "thrown",   "unwanted"};
  std::string lines;
  for (const std::string& name : names) {
    respond("/" + name, {response("200 OK", "", "old")});
    lines += fmt::format("want('{0}', '{1}', on_headers=named, on_body=kept)\n", name, site.address("/" + name));
  }
  // The hooks are expressions that are evaluated for each file. "unwanted" is refused only if
  // there is a Last-Modified header, and "dropped" only if its text is "new". The first responses
  // have neither, so both files are fetched at first.
  write_script("all", R"--(
named = """{"moved": Download("album/moved"), "filtered": Abort(),
            "unwanted": Abort("not.now") if "last-modified" in view.headers else None}.get(view.key)"""
kept = "Drop('no.good') if view.key == 'dropped' and view.path.read_text() == 'new' else None"
)--" + lines);
  start_core();
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  {
    // The state is set behind the core's back, between two runs. The block closes the database
    // before the next run needs it.
    qv_core::storage::Database db = qv_core::storage::open_project_db(home.path() / "install/projects" / id);
    db.execute("UPDATE item SET state = 'discarded' WHERE key = 'thrown'");
  }
  fs::remove(file("all", "removed"));
  // A partial file is named like this, as "cut.part" shows below. The refresh of "beside" must do
  // without that name, and leave the person's file as it is.
  home.write(file("all", "beside.part"), "theirs");
  const std::string rows = items(id);

  for (const std::string& name : names) {
    // The year 2075 is later than the time of any file fetched here, so this counts as newer. Four
    // names get other responses below; "same" has new bytes but no header that says so, and stays
    // old.
    respond("/" + name, {response("200 OK", "Last-Modified: Fri, 04 Jan 2075 00:00:00 GMT\r\n", "new")});
  }
  respond("/cut", {cut_off()});
  respond("/gone", {response("404 Not Found")});
  respond("/logged-out", {response("200 OK", "Content-Type: text/html\r\n", "<html>")});
  respond("/same", {response("200 OK", "", "new")});
  const std::size_t requests_before = site.requests().size();
  // The project still has its first setting, so this run must not ask the site for anything.
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(site.requests().size(), requests_before);

  ask("PATCH /api/projects/" + id, R"({"settings": {"on_existing": "refresh"}})");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  // A refresh that fails or is refused leaves the old file whole. What came of "cut" lies beside
  // it, and the old one keeps its name until the new one is complete.
  EXPECT_EQ(files("all"),
            "album/moved: new\nbeside: new\nbeside.part: theirs\nchanged: new\ncut: old\ncut.part: broken\ndropped: "
            "old\ngone: old\nlogged-out: old\nsame: old\nthrown: old\nunwanted: old\n");
  // The rows are the same as before the refresh: "old" and "new" both have 3 bytes, and failures
  // don't change the state of a file that is there.
  EXPECT_EQ(items(id), rows);
  // One request from the beginning each, that of the first run: a file that was refused, deleted
  // by the person or discarded isn't asked for again.
  for (const char* untouched : {"filtered", "removed", "thrown"}) {
    EXPECT_EQ(requested_offsets(site, fmt::format("/{}", untouched)), "0") << untouched;
  }
  for (const char* line :
       {"download.body_truncated [^\n]*'cut'", "download.http_status [^\n]*'gone'",
        "download.web_page [^\n]*'logged-out'", "no.good [^\n]*'dropped'", "not.now [^\n]*'unwanted'"}) {
    // The patterns don't cross a line break, so the reason and the name must be in one line of the
    // journal.
    EXPECT_THAT(journal(id), testing::ContainsRegex(line));
  }

  respond("/cut", {whole_file('A')});
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  // "dropped" follows at once, so "cut.part" is gone.
  EXPECT_THAT(files("all"), HasSubstr("cut: A\ndropped"));
}

// Which responses count as a new version: another date does, even an earlier one, and so does
// another tag where there is no date. With equal dates, another tag alone doesn't, as
// "other-machine" shows. Files that the person has edited stay, and files that were cut short
// become whole again.
TEST_F(Transfers, RefreshOfNewVersions) {
  const auto dated = [](int year, const char* bytes, const char* more = "") {
    return response("200 OK", fmt::format("Last-Modified: Fri, 04 Jan {} 00:00:00 GMT\r\n{}", year, more), bytes);
  };
  const auto tagged = [](const char* tag, const char* bytes) {
    return response("200 OK", fmt::format("ETag: {}\r\n", tag), bytes);
  };
  // The date of the change is that of the response itself. The file may have changed again within
  // that second, so an equal date doesn't prove that it is the same.
  constexpr const char* SAME_SECOND = "Date: Fri, 04 Jan 1991 00:00:00 GMT\r\n";
  // The person edits the file while the site is asked about it. The site has nothing new this
  // time, but the next version must not replace the edit either.
  const Handler edited_meanwhile = [&](Visit& visit) {
    home.write(file("all", "edited-meanwhile"), "mine");
    visit.respond("304 Not Modified");
  };
  // The first handler serves the first run, the others the refreshes, and the last one any further
  // request. For "two-machines", the 1992 response has the same bytes, so the file isn't touched;
  // the date of 1991 is still known afterwards, and the "new" bytes under it aren't taken.
  const std::map<std::string, std::vector<Handler>> handlers_by_name = {
      {"dated", {dated(1992, "old"), dated(1991, "new")}},
      {"tagged", {tagged("W/1", "old"), tagged("W/2", "new")}},
      {"other-machine", {dated(1991, "old", "ETag: 1\r\n"), dated(1991, "new", "ETag: 2\r\n")}},
      {"same-second", {dated(1991, "old", SAME_SECOND), dated(1991, "new", SAME_SECOND)}},
      {"unchanged", {tagged("1", "old"), response("304 Not Modified")}},
      {"two-machines", {dated(1991, "old"), dated(1992, "old"), dated(1991, "new")}},
      {"edited", {tagged("1", "old"), tagged("2", "newer")}},
      {"edited-meanwhile", {tagged("1", "old"), edited_meanwhile, tagged("2", "newer")}},
      {"cut-short", {whole_file('A'), whole_file('A'), rest_of_file('A'), whole_file('A')}},
      {"cut-without-ranges", {whole_file('A')}},
  };
  std::string lines;
  for (const auto& [name, handlers] : handlers_by_name) {
    respond("/" + name, handlers);
    lines += fmt::format("want('{}', '{}')\n", name, site.address("/" + name));
  }
  write_script("all", lines);
  start_core();
  const std::string id = create_project("all", "all", R"({"on_existing": "refresh"})");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  home.write(file("all", "edited"), "mine");
  // The files now have fewer bytes than were fetched. This must be mended, and not be taken for an
  // edit.
  fs::resize_file(file("all", "cut-short"), CUT);
  fs::resize_file(file("all", "cut-without-ranges"), CUT);
  // The same bytes under another date must not write the file again, which would change this time.
  const auto untouched = fs::last_write_time(file("all", "two-machines"));
  // The longest lists have four handlers: one for the first run, and three for these.
  for (int i = 0; i < 3; ++i) {
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
  }
  EXPECT_EQ(files("all"),
            "cut-short: A\ncut-without-ranges: A\ndated: new\nedited: mine\nedited-meanwhile: mine\n"
            "other-machine: old\nsame-second: new\ntagged: new\ntwo-machines: old\nunchanged: old\n");
  EXPECT_EQ(fs::last_write_time(file("all", "two-machines")), untouched);
  EXPECT_THAT(journal(id), HasSubstr("transfer.left_alone {'count': 1}"));
}

/// Both versions have the same size, and are older than the file on the disk.
TEST_F(Transfers, RefreshAfterFetchOfNeighbour) {
  const auto dated = [](int year, const char* bytes) {
    return response("200 OK", fmt::format("Last-Modified: Fri, 04 Jan {} 00:00:00 GMT\r\n", year), bytes);
  };
  const std::string want = fmt::format("want('x', '{}'", site.address("/x"));
  write_script("mine", want + ")");
  start_core();
  respond("/x", {dated(1991, "one"), dated(1992, "two")});
  // The worker is killed when the first version has landed, so the file is there but on no record.
  write_script("first", want + ", on_body='kill_worker()')");
  const std::string first = create_project_in(file("all", ""), "first", "recognise");
  start(first);
  EXPECT_EQ(wait_for_end(first), "crashed run.worker_crashed");
  const std::string mine = create_project_in(file("all", ""), "mine", "refresh");
  start(mine);
  EXPECT_EQ(wait_for_end(mine), "completed None");
  EXPECT_EQ(files("all"), "x: two\n") << "the core hadn't heard of the first one";

  // The script without the hook lets the first project complete, so that both have the file on
  // record.
  write_script("first", want + ")");
  start(first);
  EXPECT_EQ(wait_for_end(first), "completed None");
  {
    qv_core::storage::Database db = qv_core::storage::open_project_db(home.path() / "install/projects" / mine);
    // What the refreshing project knew of its version is gone. It must still replace the file, and
    // not take it for an edited one.
    db.execute("UPDATE item SET resume = NULL");  // as earlier versions of the program have left it
  }
  respond("/x", {dated(1993, "new")});
  start(mine);
  EXPECT_EQ(wait_for_end(mine), "completed None");
  EXPECT_EQ(files("all"), "x: new\n");
}

/// The worker was killed before the core heard of the file. By the next run, the site may have a newer one, or none.
TEST_F(Transfers, RefreshAfterKill) {
  const Handler old = response("200 OK", "ETag: 1\r\n", "old");
  // "next" answers the run after the kill. Where "expected" isn't given, the old file must have
  // stayed.
  struct Case {
    std::string name;
    Handler next;
    std::string expected = "x: old\n";
  };
  const std::vector<Case> cases = {{"same", old},
                                   {"newer", response("200 OK", "ETag: 2\r\n", "new"), "x: new\n"},
                                   {"gone", response("404 Not Found")}};
  // The call is left open, so that the hook can be added for the first run and left out for the
  // second.
  const std::string want = fmt::format("want('x', '{}'", site.address("/x"));
  start_core();
  for (const auto& [name, next, expected] : cases) {
    SCOPED_TRACE(name);
    respond("/x", {old, next});
    write_script("site", want + ", on_body='kill_worker()')");
    const std::string id = create_project(name, "site", R"({"on_existing": "refresh"})");
    start(id);
    EXPECT_EQ(wait_for_end(id), "crashed run.worker_crashed");
    write_script("site", want + ")");
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
    EXPECT_EQ(files(name), expected);
    // The file is done even if the site has none any more. The size is 3 in each case, as "old"
    // and "new" are equally long.
    EXPECT_EQ(items(id), "'x' 'done' 'x' 3\n");
    // The file counts as fetched by this project although the run that fetched it was killed, so
    // it goes with the project.
    EXPECT_EQ(ask("DELETE /api/projects/" + id + "?files=true")["files_removed"], Json(1));
  }
}

/// A neighbour's worker is killed when the new version is in its place, and the core hasn't heard of that. The person
/// may delete that project without its files then.
TEST_F(Transfers, RefreshAfterNeighbourIsKilledInRefresh) {
  const std::string want = fmt::format("want('x', '{}')\n", site.address("/x"));
  write_script("site", want);
  start_core();
  for (const std::string folder : {"kept", "deleted"}) {
    SCOPED_TRACE(folder);
    // In the order of requests: the first run of "site", that of "killed", which gets the same
    // version, the refresh by "killed", and that by "site". The sizes are 3, 6 and 9, so a new
    // version shows in the size.
    respond("/x", {response("200 OK", "ETag: 1\r\n", "one"), response("200 OK", "ETag: 1\r\n", "one"),
                   response("200 OK", "ETag: 2\r\n", "second"), response("200 OK", "ETag: 3\r\n", "third one")});
    write_script("killed", want);
    std::map<std::string, std::string> ids;
    for (const char* name : {"site", "killed"}) {
      start(ids[name] = create_project_in(file(folder, ""), name, "refresh"));
      EXPECT_EQ(wait_for_end(ids[name]), "completed None");
    }
    // The thread starts before the file is wanted, and watches its size. As soon as that isn't 3
    // any more, the new version is in place, and the worker is killed.
    write_script("killed", fmt::format(R"(
import threading
def kill_once_refreshed():
  while os.path.getsize('{}') == 3: pass
  kill_worker()
threading.Thread(target=kill_once_refreshed).start()
{})",
                                       file(folder, "x").string(), want));
    start(ids["killed"]);
    EXPECT_EQ(wait_for_end(ids["killed"]), "crashed run.worker_crashed");
    EXPECT_EQ(files(folder), "x: second\n");
    if (folder == "deleted") {
      ask("DELETE /api/projects/" + ids["killed"]);
      EXPECT_EQ(status, 200);
    }
    // This project has "one" on record but finds "second". It must not take that for an edit, even
    // when the neighbour that fetched it is deleted.
    start(ids["site"]);
    EXPECT_EQ(wait_for_end(ids["site"]), "completed None");
    EXPECT_EQ(files(folder), "x: third one\n");
  }
}

/// One of two projects has refreshed the file that they share, and then leaves it to the other. Some sites give each
/// visitor other addresses.
TEST_F(Transfers, RefreshAfterDeletionOfNeighbour) {
  const std::vector<Handler> versions = {
      response("200 OK", "ETag: 1\r\n", "one"), response("200 OK", "ETag: 1\r\n", "one"),
      response("200 OK", "ETag: 2\r\n", "second"), response("200 OK", "ETag: 3\r\n", "third one")};
  std::size_t next = 0;
  // Both addresses count with the same number, so the version depends on the order of requests and
  // not on the address. A fifth request in a round would throw.
  const Handler in_turn = [&](Visit& visit) { versions.at(next++)(visit); };
  for (const std::string address : {"/x", "/x?signed"}) {
    respond(address, {in_turn});
    write_script(address.substr(1), fmt::format("want('x', '{}')", site.address(address)));
  }
  start_core();
  for (const std::string other : {"x", "x?signed"}) {
    for (const std::string request : {"DELETE {}", "DELETE {}?files=true", "POST {}/items/discard"}) {
      SCOPED_TRACE(other + request);
      next = 0;
      // The lengths make a short name without special characters, and differ for each pair: "x"
      // with "DELETE {}" gives "19", and "x?signed" with the discard "821".
      const std::string folder = fmt::format("{}{}", other.size(), request.size());
      std::vector<std::string> ids;
      for (const std::string& script : {std::string("x"), other}) {
        start(ids.emplace_back(create_project_in(file(folder, ""), script, "refresh")));
        EXPECT_EQ(wait_for_end(ids.back()), "completed None");
      }
      // The second project's refresh brings "second", of which the first project has no record of
      // its own.
      start(ids[1]);
      EXPECT_EQ(wait_for_end(ids[1]), "completed None");
      EXPECT_EQ(files(folder), "x: second\n");
      ask(fmt::format(fmt::runtime(request), "/api/projects/" + ids[1]),
          request.starts_with("POST") ? R"({"keys": ["x"]})" : "");
      EXPECT_EQ(status, 200);
      // The second project no longer has the file on record, but what it fetched must not pass for
      // an edit by the person.
      start(ids[0]);
      EXPECT_EQ(wait_for_end(ids[0]), "completed None");
      EXPECT_EQ(files(folder), "x: third one\n");
    }
  }
}

/// Earlier versions have let two projects have one file on record. Then no refresh replaces it.
TEST_F(Transfers, RefreshOfFileOnRecordTwice) {
  for (const char* name : {"mine", "other"}) {
    respond(std::string("/") + name, {response("200 OK", "", name)});
    write_script(name, fmt::format("want('{0}', '{1}')", name, site.address(std::string("/") + name)));
  }
  start_core();
  std::map<std::string, std::string> ids;
  for (const char* name : {"mine", "other"}) {
    start(ids[name] = create_project_in(file("all", ""), name, "refresh"));
    EXPECT_EQ(wait_for_end(ids[name]), "completed None");
  }
  {
    qv_core::storage::Database db = qv_core::storage::open_project_db(home.path() / "install/projects" / ids["other"]);
    // Now both projects claim "mine", and "other" lies there without a record.
    db.execute("UPDATE item SET path = 'mine'");
  }
  respond("/other", {response("200 OK", "Last-Modified: Fri, 04 Jan 2075 00:00:00 GMT\r\n", "newer")});
  start(ids["other"]);
  EXPECT_EQ(wait_for_end(ids["other"]), "completed None");
  EXPECT_EQ(files("all"), "mine: mine\nother: other\n");
  EXPECT_THAT(journal(ids["other"]), HasSubstr("download.collision_unresolved {'path': 'mine'"));
}

/// No project has the older file on record. The person edits or removes it while the newer one comes.
TEST_F(Transfers, RefreshOfFileChangedMeanwhile) {
  write_script("x", fmt::format("want('x', '{}')", site.address("/x")));
  start_core();
  for (const std::string folder : {"edited", "removed"}) {
    home.write(file(folder, "x"), "older");
    // The request is under way when the file changes, so the run has already seen the older one.
    // It must look again before it puts the new one in its place.
    respond("/x", {[&](Visit& visit) {
              fs::remove(file(folder, "x"));
              if (folder == "edited") {
                home.write(file(folder, "x"), "notes");
              }
              whole_file('A')(visit);
            }});
    const std::string id = create_project_in(file(folder, ""), "x", "refresh");
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
    // An edited file keeps its name, and the new one gets a number. If the file is gone, the name
    // is free.
    EXPECT_EQ(files(folder), folder == "edited" ? "x: notes\nx (2): A\n" : "x: A\n");
  }
}

/// A second project has the edited file on record, but hasn't fetched it.
TEST_F(Transfers, RefreshKeepsEditedFile) {
  respond("/x", {response("200 OK", "", "old")});
  start_core();
  std::map<std::string, std::string> ids;
  const auto run = [&](const std::string& name) {
    start(ids[name]);
    EXPECT_EQ(wait_for_end(ids[name]), "completed None");
  };
  // The second project begins with "recognise", so that it takes the edited file on record without
  // fetching it.
  for (const auto& [name, choice] : {std::pair("first", "refresh"), {"second", "recognise"}, {"third", "refresh"}}) {
    write_script(name, fmt::format("want('x', '{}')", site.address("/x")));
    ids[name] = create_project_in(file("all", ""), name, choice);
  }
  run("first");
  home.write(file("all", "x"), "old, with notes");
  run("second");
  ask("PATCH /api/projects/" + ids["second"], R"({"settings": {"on_existing": "refresh"}})");
  // Both refreshes meet the edited file: the first project knows that it fetched something else,
  // the second has only seen the edited state.
  run("first");
  run("second");
  EXPECT_EQ(files("all"), "x: old, with notes\n");

  // Only the first one knows which version was fetched.
  ask("DELETE /api/projects/" + ids["first"] + "?files=true");
  run("third");
  // The third project may put a copy of its own beside the file, so only the edited one is
  // compared.
  EXPECT_THAT(files("all"), HasSubstr("x: old, with notes\n"));
}

/// No project has fetched the file. One has recognised it before the person has edited it, and another one afterwards.
TEST_F(Transfers, RefreshKeepsFileEditedSinceRecognised) {
  respond("/x", {response("200 OK", "", "new")});
  home.write(file("all", "x"), "old");
  start_core();
  const auto run = [&](const char* name, const char* choice) {
    write_script(name, fmt::format("want('x', '{}')", site.address("/x")));
    const std::string id = create_project_in(file("all", ""), name, choice);
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
  };
  run("first", "recognise");
  home.write(file("all", "x"), "old, with notes");
  // This record fits the edited file, and the first one doesn't. The third project must heed the
  // first, and fetch its own copy beside the file.
  run("second", "recognise");
  run("third", "refresh");
  EXPECT_EQ(files("all"), "x: old, with notes\nx (2): new\n");
}

/// Two projects have the file. The refresh by the second is cut off, and then the person edits the file.
TEST_F(Transfers, ResumedRefreshKeepsEditedFile) {
  start_core();
  // The second rule sends the name through a hook, which can only be asked when the headers have
  // come. The edited file must be noticed on this way too.
  for (const std::string rule : {"", ", on_headers='Download()'"}) {
    const std::string folder = rule.empty() ? "plain" : "named by the site";
    SCOPED_TRACE(folder);
    respond("/x", {whole_file('A'), cut_off("ETag: \"B\"\r\n")});
    std::string id;
    for (const char* name : {"first", "second"}) {
      write_script(name, fmt::format("want('x', '{}'{})", site.address("/x"), rule));
      // "id" ends up as that of the second project, the one whose refresh is cut off and which
      // runs again below.
      start(id = create_project_in(file(folder, ""), name, "refresh"));
      EXPECT_EQ(wait_for_end(id), "completed None");
    }
    home.write(file(folder, "x"), "notes");
    respond("/x", {whole_file('B')});
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
    EXPECT_EQ(files(folder), "x: notes\nx (2): B\n");
  }
}

/// The person edits a file whose refresh was cut off, and then undoes that.
TEST_F(Transfers, RefreshAfterEditIsUndone) {
  respond("/x", {whole_file('A'), cut_off("ETag: B\r\n")});
  write_script("all", fmt::format("want('x', '{}')", site.address("/x")));
  start_core();
  const std::string id = create_project("all", "all", R"({"on_existing": "refresh"})");
  const auto run = [&] {
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
    return files("all");
  };
  run();
  EXPECT_EQ(run(), "x: A\nx.part: broken\n");
  respond("/x", {whole_file('B')});
  // The file is longer than what was fetched, so it counts as edited, and is listed as "broken"
  // because it isn't exactly one whole body. The partial file is gone after this run.
  home.write(file("all", "x"), body('A') + "notes");
  EXPECT_EQ(run(), "x: broken\n");
  EXPECT_EQ(run(), "x: broken\n");
  // With the fetched bytes back in place, the file no longer counts as edited, and the new version
  // may replace it.
  home.write(file("all", "x"), body('A'));
  EXPECT_EQ(run(), "x: B\n");
}

}  // namespace
