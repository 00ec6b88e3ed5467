// What a person does with the files of a project: over HTTP, in the real program, with files from a site on loopback.

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <boost/algorithm/string/replace.hpp>
#include <csignal>
#include <fstream>
#include <future>
#include <list>
#include <map>
#include <set>

#include "qv_core/storage/core_db.hpp"
#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/text/split.hpp"
#include "tests/build_paths.hpp"
#include "tests/end_to_end/core_fixture.hpp"
#include "tests/end_to_end/usb_stick.hpp"
#include "tests/loopback_site.hpp"
#include "tests/plugin_files.hpp"

namespace {

namespace fs = std::filesystem;
namespace storage = qv_core::storage;
using namespace qv_sdk::text;
using testing::ElementsAre;
using testing::HasSubstr;

std::string repeated(std::string_view piece, int count) {
  std::string text;
  while (count-- > 0) {
    text += piece;
  }
  return text;
}

/// False while somebody else has the database open.
bool can_end_write_ahead_log(storage::Database& db) {
  try {
    // SQLite leaves write-ahead logging only for a sole connection. Afterwards, an exclusive
    // transaction shuts out readers as well, which it wouldn't do with the log. The tests that
    // hold up the core by locking a project's records depend on that.
    db.execute("PRAGMA journal_mode = DELETE");
    return true;
  } catch (const storage::DatabaseError& error) {
    // Being busy is the expected answer, and the caller tries again. Another error would make it
    // wait in vain, so it goes on to the test.
    if (!error.is_busy()) {
      throw;
    }
    return false;
  }
}

std::set<std::string> names_in(const fs::path& folder) {
  std::set<std::string> names;
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    // A name is relative to the folder, with "./" before what lies directly in it: "./2.jpg", but
    // "album/1.jpg". Folders are listed, too, so "album" itself adds "./album". In the sorted set,
    // the names with "./" come before those that begin with a letter.
    names.insert(fs::relative(entry.path().parent_path(), folder) / entry.path().filename());
  }
  return names;
}

/// Each file holds its own name. "stalled" never comes whole, and there is no "missing".
class ProjectFiles : public CoreFixture {
 protected:
  ProjectFiles() {
    write_site_plugin(site.address("/"));
    core.emplace(home.path(), std::vector<std::string>(), std::vector<std::string>{"QV_TEST_CLOCK_SCALE=0.01"});
  }

  static void respond(LoopbackSite::Visit& visit) {
    // Without the leading slash, the target "/album/1.jpg" becomes the file's name and content
    // "album/1.jpg".
    const std::string name = visit.request().target.substr(1);
    if (name == "stalled") {
      // It announces 200,000 bytes and sends 150,000, so the core is left with a partial file
      // while it waits for the rest.
      visit.send("HTTP/1.1 200 OK\r\nETag: \"1\"\r\nContent-Length: 200000\r\n\r\n" + std::string(150'000, 'x'));
      visit.wait(std::chrono::minutes(1));
    }
    name == "missing" ? visit.respond("404 Not Found") : visit.respond("200 OK", "", name);
  }

  std::string path_of(const std::string& id) const { return "/api/projects/" + id; }

  std::string keys(const std::string& id, const std::string& query = "") {
    std::string keys;
    for (const JsonObject& item : objects_in(ask("GET " + path_of(id) + "/items?" + query)["items"])) {
      // Each key is followed by a space, or by "! " if its file isn't there: "a b! " means that b
      // is missing.
      keys += to_text(item["key"]) + (is_true(item["missing"]) ? "! " : " ");
    }
    return keys;
  }

  const LoopbackSite site{respond};
};

/// The later request wins for its file. Marking a large project takes seconds; here, another program locks the
/// database.
TEST_F(ProjectFiles, MarkOneFileWhileAllAreMarked) {
  offer_files("a\nb\n");
  const std::string id = create_project("P", "all");
  start(id);
  wait_for_end(id);
  Events events(*core, "en");
  storage::Database db = storage::open_project_db(home.path() / "install/projects" / id);
  // This takes the database's lock for writing, so that both requests have to wait in the core at
  // the same time.
  db.execute("BEGIN IMMEDIATE");
  const auto mark = [&](const std::string& body) {
    // Each request has its own connection and thread. The body is copied, since the thread may
    // still need it when the argument is gone.
    return std::async(std::launch::async,
                      [&, body] { return core->client().ask("PATCH " + path_of(id) + "/items", "", body).summary(); });
  };
  auto all = mark(R"({"scope": "all", "seen": true})");
  std::this_thread::sleep_for(std::chrono::seconds(1));  // it looks for the lock ever less often, and comes second
  auto one = mark(R"({"keys": ["b"], "seen": false})");
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  db.execute("ROLLBACK");
  // The counts don't depend on which came first, but the state does: b is unseen at the end only
  // if the request for b was carried out after the one for all files.
  EXPECT_EQ(all.get() + one.get(), R"(200 {"marked":2}200 {"marked":1})");
  EXPECT_EQ(keys(id, "unseen=true"), "b ");
  events.until(R"("everything": true)");
  events.until(R"("keys": ["b"], "seen": false)");
}

/// Macs, for instance, store the dots of an "ü" apart from the letter.
TEST_F(ProjectFiles, SearchIgnoresUnicodeComposition) {
  // The first name has the dots as a character of their own, the second doesn't. The searches use
  // both forms as well, one with a capital letter and one without, and both must find both files.
  offer_files("U\u0308ber.jpg\nüben.jpg\n");
  const std::string id = create_project("P", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  for (const char* word : {"%C3%9Cb", "u%CC%88b"}) {
    EXPECT_EQ(keys(id, "search=" + std::string(word)), "U\u0308ber.jpg üben.jpg ");
  }
}

TEST_F(ProjectFiles, SearchMarkOpenAndDelete) {
  offer_files("Фото.jpg\nalbum/page.html\nalbum/clip.mp4\n");
  const std::string id = create_project("P", "all");
  EXPECT_EQ(keys(id), "");
  EXPECT_EQ(ask("GET " + path_of(id) + "/items/locate?key=album/clip.mp4")["detail"], Json("no such item"));
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  Events events(*core, "en");

  // The search text is "фото" in small letters, while the file begins with a capital. Ignoring
  // case has to work beyond ASCII.
  EXPECT_EQ(keys(id, "search=%D1%84%D0%BE%D1%82%D0%BE"), "Фото.jpg ");
  EXPECT_EQ(keys(id, "order=name&dir=desc"), "Фото.jpg album/page.html album/clip.mp4 ");
  // The index counts from 0 in the requested order, where the clip comes third.
  EXPECT_EQ(ask("GET " + path_of(id) + "/items/locate?order=name&dir=desc&key=album/clip.mp4")["index"], Json(2));
  EXPECT_EQ(repr(ask("GET " + path_of(id) + "/items/meta?item=album/clip.mp4")), "{'fields': {}, 'dropped': 0}");

  // The refused requests come first and must leave nothing behind, or the filter below would find
  // other files. A key that the project doesn't know is passed over without an error: two keys,
  // one marked.
  const std::pair<std::string, std::string> marks[] = {
      {R"({"seen": true})", "give either keys or scope=all, not both"},
      {R"({"seen": true, "keys": [], "scope": "all"})", "give either keys or scope=all, not both"},
      {R"({"seen": true, "keys": "Фото.jpg"})", "keys must be a list"},
      {R"({"scope": "all"})", "nothing to set: give seen or favorite"},
      {R"({"seen": true, "keys": ["Фото.jpg", "unknown"]})", "{'marked': 1}"},
      {R"({"favorite": true, "scope": "all"})", "{'marked': 3}"},
  };
  for (const auto& [body, expected] : marks) {
    const Json response = ask("PATCH " + path_of(id) + "/items", body);
    EXPECT_EQ(status == 200 ? repr(response) : to_text(response["detail"]), expected);
  }
  // The picture was marked as seen above, and the page is neither a video nor a picture. That
  // leaves the clip.
  EXPECT_EQ(keys(id, "unseen=true&favorite=1&category=video,picture"), "album/clip.mp4 ");
  events.until(R"("everything": true, "keys": null, "seen": null, "favorite": true)");

  // The clip's content is its own key, "album/clip.mp4", with 14 bytes. Bytes 6 to 9 are "clip",
  // and the 14 comes back as the length in the answer to HEAD.
  const std::string file = "GET " + path_of(id) + "/file?key=album/clip.mp4";
  const HttpResponse part = core->client().ask(file, "Range: bytes=6-9\r\n");
  EXPECT_EQ(part.summary(), "206 clip");
  EXPECT_EQ(part.header("content-security-policy"), "sandbox; default-src 'none'");
  // The known tag comes second in the list, so the whole list has to be looked at. A request that
  // navigates to the file gets another content policy than the plain one above, even with a 304.
  const HttpResponse again =
      core->client().ask(file, "Sec-Fetch-Mode: navigate\r\nIf-None-Match: \"x\", " + part.header("etag") + "\r\n");
  EXPECT_EQ(again.summary(), "304 ");
  EXPECT_EQ(again.header("content-security-policy"), "sandbox allow-same-origin; default-src 'none'; media-src 'self'");
  EXPECT_EQ(again.header("cache-control") + again.header("expires"), "(none)0");
  EXPECT_THAT(again.header("content-disposition"), HasSubstr("inline"));
  const HttpResponse head = core->client().ask(boost::replace_first_copy(file, "GET", "HEAD"));
  EXPECT_EQ(head.summary() + head.header("content-type") + head.header("content-length"), "200 video/mp414");
  // A page from a site could run scripts in the application's own origin if it were shown there.
  // It is therefore sent as a download.
  const HttpResponse page = core->client().ask("GET " + path_of(id) + "/file?key=album/page.html");
  EXPECT_THAT(page.header("content-disposition"), HasSubstr("attachment; filename=\"page.html\""));
  EXPECT_EQ(page.header("content-security-policy"), "sandbox; default-src 'none'");
  // After 65,535 letters, the two bytes of "é" lie on both sides of the 64 KB mark, so a look at
  // the first 64 KB sees half a character. That mustn't count against UTF-8. The second text looks
  // the same up to there. The third is invalid from its first byte on, and gets no charset.
  const std::pair<std::string, std::string> texts[] = {
      {std::string(64 * 1024 - 1, 'a') + "é", "text/html; charset=utf-8"},
      {std::string(64 * 1024 - 1, 'a') + "\xe9", "text/html; charset=utf-8"},
      {"\xe9t\xe9", "text/html"},
  };
  for (const auto& [text, type] : texts) {
    // The stream is a temporary object and is closed at the end of this statement, so the request
    // below finds the whole text.
    std::ofstream(this->file("P", "album/page.html")) << text;
    EXPECT_EQ(core->client().ask("GET " + path_of(id) + "/file?key=album/page.html").header("content-type"), type);
  }
  EXPECT_EQ(to_text(ask("GET " + path_of(id) + "/file/where?key=album/clip.mp4")["path"]),
            fs::canonical(this->file("P", "album/clip.mp4")));

  fs::remove(this->file("P", "album/clip.mp4"));
  const Json refusal = ask("POST " + path_of(id) + "/items/rename", R"({"key": "album/clip.mp4", "name": "c.mp4"})");
  EXPECT_EQ(refusal["detail"], Json("a file with that name is already there"));

  // Somebody else's file doesn't go out, whatever the records say.
  fs::create_symlink(home.path() / "install/access-token", this->file("P", "album/clip.mp4"));
  EXPECT_EQ(core->client().ask(file).summary(), R"(404 {"detail":"no file for this item"})");
  // The link has the right name, but it isn't the project's file, and so the item counts as
  // missing.
  EXPECT_EQ(keys(id), "Фото.jpg album/page.html album/clip.mp4! ");

  EXPECT_EQ(ask("GET " + path_of(id))["seen"], Json(false));
  EXPECT_EQ(ask("POST " + path_of(id) + "/seen")["seen"], Json(true));

  // The link is among the three that are removed. It goes itself, while the access token to which
  // it points stays, as the next check makes sure.
  EXPECT_EQ(repr(ask("DELETE " + path_of(id) + "?files=true")),
            "{'files_removed': 3, 'files_kept': 0, 'folder_removed': True}");
  EXPECT_TRUE(fs::exists(home.path() / "install/access-token"));
  EXPECT_EQ(ask("GET /api/trash")["trash"].as<JsonArray>().front()["files_removed"], Json(true));
}

/// The next run neither fetches discarded files again nor undoes a new name.
TEST_F(ProjectFiles, RenameAndDiscardBeforeNextRun) {
  offer_files("a/1.jpg\na/2.jpg\na/3.jpg\nb.jpg\n");
  const std::string id = create_project("P", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");

  // Two want the same name. One gets it, and neither loses anything.
  Client one = core->client();
  Client other = core->client();
  const std::string rename = "POST " + path_of(id) + "/items/rename";
  // The spaces around the name are dropped, so both requests want exactly "same.mp4".
  one.send_request(rename, "", R"({"key": "a/1.jpg", "name": " same.mp4 "})");
  other.send_request(rename, "", R"({"key": "a/2.jpg", "name": " same.mp4 "})");
  // Which of them wins is open. The set holds one success and one conflict in either case.
  EXPECT_THAT((std::set{one.receive().status, other.receive().status}), ElementsAre(200, 409));
  // The folder "a", its three files and "b.jpg" make five. Fewer would mean that one file had
  // replaced another.
  EXPECT_EQ(names_in(file("P", "")).size(), 5);

  // A name that stays the same isn't a conflict with itself. The name of a folder is as taken as
  // that of a file.
  const std::pair<std::string, std::string> renames[] = {
      {R"({"key": "b.jpg", "name": "b.jpg"})", "{'key': 'b.jpg', 'path': 'b.jpg'}"},
      {R"({"key": "b.jpg", "name": "a"})", "a file with that name is already there"},
      {R"({"key": "b.jpg", "name": "a/b.jpg"})",
       "a file name cannot contain a path separator — renaming does not move files"},
      {R"({"key": "unknown", "name": "c.jpg"})", "this item has no file to rename"},
      {R"({"key": "b.jpg", "name": 1})", "give a key and a name"},
  };
  for (const auto& [body, expected] : renames) {
    const Json response = ask(rename, body);
    EXPECT_EQ(status == 200 ? repr(response) : to_text(response["detail"]), expected);
  }

  Events events(*core, "en");
  const std::string discard = "POST " + path_of(id) + "/items/discard";
  EXPECT_EQ(repr(ask(discard, R"({"keys": ["a/3.jpg", "b.jpg", "unknown"]})")),
            "{'discarded': 2, 'files_removed': 2, 'files_kept': 0}");
  // The event repeats the keys of the request, also the unknown one, while the count covers the
  // two that the project has.
  events.until(R"("count": 2, "keys": ["a/3.jpg", "b.jpg", "unknown"])");
  // The same key comes 101 times and counts once. For so long a list the event has no keys, and a
  // listener must take any item as changed.
  ask(discard, R"({"keys": ["b.jpg")" + repeated(R"(, "b.jpg")", 100) + "]}");
  events.until(R"("count": 1, "keys": null)");
  EXPECT_THAT(journal(id), HasSubstr("items.discarded {'count': 2, 'files_removed': 2}"));
  const Json now = ask("GET " + path_of(id));
  EXPECT_EQ(now["files_count"], Json(2));
  EXPECT_EQ(now["run"]["counts"]["done"], Json(2));

  const std::size_t requests_before = site.requests().size();
  // After the discards, the folder "a" and the two files in it are left. The second run must leave
  // these three names as they are, and mustn't ask the site for anything.
  const std::set<std::string> names_before = names_in(file("P", ""));
  EXPECT_EQ(names_before.size(), 3);
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(names_in(file("P", "")), names_before);
  EXPECT_EQ(site.requests().size(), requests_before);

  // A list of projects needs none of their own databases, also after a start.
  ask(discard, R"({"keys": ["a/1.jpg"]})");
  core->stop();
  fs::remove(home.path() / "install/projects" / id / storage::PROJECT_DB_NAME);
  core.emplace(home.path());
  // Two files were done, and one more has been discarded. The new count has to come from the
  // core's own records, since those of the project are gone.
  EXPECT_EQ(ask("GET /api/projects")["projects"].as<JsonArray>().at(0)["run"]["counts"]["done"], Json(1));
}

/// Files that were in the folder before the project stay when it is deleted.
TEST_F(ProjectFiles, DeletionKeepsEarlierFiles) {
  offer_files("photo.jpg\nmine.jpg\n");
  for (const char* name : {"deleted", "discarded"}) {
    // The file has other content than the site's, and it was there before the run. Both projects
    // go through the same preparation and differ in how they remove it.
    home.write(file(name, "photo.jpg"), "theirs");
    const std::string id = create_project(name, "all");
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
    if (name == std::string("discarded")) {
      // Discarding names this very file, so it goes even though it was there first. Deleting the
      // project, in the other branch, removes just what the project itself has saved.
      EXPECT_EQ(repr(ask("POST " + path_of(id) + "/items/discard", R"({"keys": ["photo.jpg"]})")),
                "{'discarded': 1, 'files_removed': 1, 'files_kept': 0}");
    } else {
      EXPECT_EQ(repr(ask("DELETE " + path_of(id) + "?files=true")),
                "{'files_removed': 1, 'files_kept': 1, 'folder_removed': False}");
    }
  }
  EXPECT_THAT(names_in(file("deleted", "")), ElementsAre("./photo.jpg"));
  EXPECT_THAT(names_in(file("discarded", "")), ElementsAre("./mine.jpg"));
}

/// A deletion leaves files that another project has on record, so concurrent ones take turns: the last one removes
/// them. Another plug-in of the same project has other keys for the same files.
TEST_F(ProjectFiles, ConcurrentDeletionsOfSharedFiles) {
  offer_files("1\n2\n");
  // This one was in the folder before the projects, so it has to outlast them all.
  home.write(file("all", "2"), "theirs");
  write_plugin(home, "install/plugins/other");
  home.write("install/plugins/other/names", "1\n2\n");
  // The second plug-in is the first with another prefix for its keys. The key "new 1" thus leads
  // to the same file as the key "1".
  home.write("install/plugins/other/worker.py",
             boost::replace_all_copy(qv_sdk::platform::read_file(home.path() / "install/plugins/site/worker.py"),
                                     "Wanted(name", "Wanted('new ' + name"));
  ask("POST /api/plugins/refresh");
  std::vector<std::string> ids;
  const auto run = [&] {
    start(ids.back());
    EXPECT_EQ(wait_for_end(ids.back()), "completed None");
  };
  for (const char* name : {"one", "another"}) {
    ids.push_back(create_project(name, "x", "{}", file("all", "")));
    run();
  }
  // After this, the project has records of the same two files from both plug-ins, while its list
  // shows the keys of the current one. The deletion must not take its own older records for
  // somebody else's.
  ask("PATCH " + path_of(ids.back()), R"({"plugin_id": "other"})");
  run();
  EXPECT_EQ(keys(ids.back()), "new 1 new 2 ");

  std::list<Client> clients;
  for (const std::string& id : ids) {
    // The requests are all sent before an answer is read, so that the deletions really overlap.
    clients.emplace_back(core->client()).send_request("DELETE " + path_of(id) + "?files=true");
  }
  for (Client& client : clients) {
    EXPECT_EQ(client.receive().status, 200);
  }
  EXPECT_THAT(names_in(file("all", "")), ElementsAre("./2"));
}

/// A file stays, and keeps its name, as long as another project has it. A person who moves the folder to a larger disk
/// may leave a link.
TEST_F(ProjectFiles, DiscardAndRenameOfSharedFiles) {
  offer_files("a\nb\nc\nd\n");
  // The second round repeats the steps after the folder has been moved and replaced by a link
  // between the two runs. The core has to recognise that both projects still use the same files.
  for (const bool is_moved : {false, true}) {
    SCOPED_TRACE(is_moved);
    const fs::path folder = home.path() / (is_moved ? "moved" : "here");
    std::map<std::string, std::string> ids;
    for (const char* name : {"Cats", "Animals"}) {
      start(ids[name] = create_project(name, "x", "{}", folder));
      EXPECT_EQ(wait_for_end(ids[name]), "completed None");
      if (is_moved && name == std::string("Cats")) {
        fs::rename(folder, home.path() / "large");
        // The target is relative to the place of the link, so it means "large" in the home folder.
        fs::create_directory_symlink("large", folder);
      }
    }
    const auto change = [&](const std::string& of, const std::string& what, const std::string& body) {
      const Json response = ask("POST " + path_of(ids[of]) + "/items/" + what, body);
      return status == 200 ? repr(response) : to_text(response["detail"]);
    };
    // The file stays on disk for Animals, but Cats no longer lists it. That is why the lists below
    // differ by "a".
    EXPECT_EQ(change("Cats", "discard", R"({"keys": ["a"]})"), "{'discarded': 1, 'files_removed': 0, 'files_kept': 1}");
    EXPECT_EQ(change("Cats", "rename", R"({"key": "b", "name": "tom"})"),
              "the project “Animals” has this file, too, and wouldn't find it under another name");
    EXPECT_EQ(keys(ids["Cats"]) + keys(ids["Animals"]), "b c d a b c d ");

    std::list<Client> clients;  // each would leave the file to the other
    for (const auto& [name, id] : ids) {
      clients.emplace_back(core->client())
          .send_request("POST " + path_of(id) + "/items/discard", "", R"({"keys": ["d"]})");
    }
    for (Client& client : clients) {
      EXPECT_EQ(client.receive().status, 200);
    }
    // Cats has "b" and "c" left, and Animals has them as well. Both are kept, and so is the
    // folder.
    EXPECT_EQ(repr(ask("DELETE " + path_of(ids["Cats"]) + "?files=true")),
              "{'files_removed': 0, 'files_kept': 2, 'folder_removed': False}");
    // The file "d" is gone after both discards, whichever came first. If each had left it to the
    // other, it would still be here with nobody to remove it.
    EXPECT_THAT(names_in(folder), ElementsAre("./a", "./b", "./c"));

    // The same two changes that were refused or had no effect on the disk before go through now,
    // as no other project has the files any more.
    EXPECT_EQ(change("Animals", "discard", R"({"keys": ["a"]})"),
              "{'discarded': 1, 'files_removed': 1, 'files_kept': 0}");
    EXPECT_EQ(change("Animals", "rename", R"({"key": "b", "name": "tom"})"), "{'key': 'b', 'path': 'tom'}");
    EXPECT_THAT(names_in(folder), ElementsAre("./c", "./tom"));
  }
}

/// Without its project, nothing could continue a partial file. Whole files stay, even if no record has them yet.
TEST_F(ProjectFiles, DeletionRemovesPartialFiles) {
  offer_files("whole\nstalled\n");
  const std::string id = create_project("P", "all");
  home.write(file("P", "theirs.part"), "a browser's");
  start(id);
  // The run can't complete, because "stalled" doesn't end. So the test waits for the one whole
  // file and then stops the run.
  wait_until([&] { return ask("GET " + path_of(id))["run"]["counts"]["done"] == Json(1); });
  stop(id);
  EXPECT_EQ(wait_for_end(id), "stopped None");
  EXPECT_THAT(names_in(file("P", "")), ElementsAre("./stalled.part", "./theirs.part", "./whole"));
  // Even without "files=true", the project's own partial file is removed. The other one has the
  // same ending, but isn't the project's.
  ask("DELETE " + path_of(id));
  EXPECT_THAT(names_in(file("P", "")), ElementsAre("./theirs.part", "./whole"));
}

/// After a power cut, the disk may have lost the last renaming of a file that is on record already.
TEST_F(ProjectFiles, RecoverNamesAfterPowerCut) {
  offer_files("album/1.jpg\n2.jpg\n3.jpg\n4.jpg\n");
  const std::string id = create_project("P", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  // Puts a finished file back under the name that it had during its download, as if the last
  // renaming hadn't reached the disk. The records still call it finished.
  const auto forget = [&](const std::string& name) { fs::rename(file("P", name), file("P", name + ".part")); };
  // The simple case: the partial name holds the file, and its proper name is free. This is the one
  // file that gets its name back.
  forget("album/1.jpg");
  forget("2.jpg");
  // Here the proper name has been taken by another file, which must not be replaced.
  home.write(file("P", "2.jpg"), "another");
  forget("3.jpg");
  // The content differs in length from the recorded file, so it can't be the lost one.
  home.write(file("P", "3.jpg.part"), "somebody's download");
  forget("4.jpg");
  // Both "4.gif" and "4.jpg" have five bytes, so the size can't tell them apart. The time of the
  // last change has to, and is set an hour ahead.
  home.write(file("P", "4.jpg.part"), "4.gif");  // as long, and younger
  fs::last_write_time(file("P", "4.jpg.part"), fs::file_time_type::clock::now() + std::chrono::hours(1));
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_THAT(names_in(file("P", "")),
              ElementsAre("./2.jpg", "./2.jpg.part", "./3.jpg.part", "./4.jpg.part", "./album", "album/1.jpg"));
}

TEST_F(ProjectFiles, UnreadableRecords) {
  offer_files("one");
  const std::string id = create_project("P", "x");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  const fs::path records = home.path() / "install/projects" / id / storage::PROJECT_DB_NAME;
  // The deletion has to be refused because the records say which files belong to the project.
  // Without them, the core would have to guess.
  const auto expect_refusals = [&](const std::string& reason) {
    for (const char* request : {"GET /api/projects/{}/items", "GET /api/projects/{}/journal"}) {
      EXPECT_EQ(to_text(ask(fmt::format(fmt::runtime(request), id))["detail"]),
                "the project's records can't be read: " + reason);
      EXPECT_EQ(status, 409);
    }
    EXPECT_THAT(to_text(ask("DELETE " + path_of(id) + "?files=true")["detail"]),
                HasSubstr("the project's records can't be read, so"));
    EXPECT_EQ(status, 409);
  };
  // The file itself is intact here. It is refused for its version alone, unlike the damaged one
  // below.
  storage::open_project_db(records.parent_path()).execute("PRAGMA user_version = 99");
  expect_refusals(
      "database schema is version 99, this build only knows 15 — it was written by a newer version of the application");
  home.write(records, std::string(5000, 'x'));
  fs::remove(records.string() + "-wal");  // it stays if the core was still reading, and would be read instead
  expect_refusals(records.string() + " is damaged: file is not a database");
  EXPECT_TRUE(fs::exists(file("P", "one")));

  offer_files("one\ntwo\n");
  const std::string neighbour = create_project("neighbour", "x", "{}", file("P", ""));
  start(neighbour);
  EXPECT_EQ(wait_for_end(neighbour), "completed None");
  // The name "one" belongs to P's file, so the neighbour's own gets a number.
  EXPECT_THAT(names_in(file("P", "")), ElementsAre("./one", "./one (2)", "./two"));
  // The neighbour's records can be read, but P might have the same files on record. Until that is
  // known, they can't be removed.
  EXPECT_EQ(to_text(ask("DELETE " + path_of(neighbour) + "?files=true")["detail"]),
            "The records of “P”, which uses the same folder, can't be read. Try again later, or delete “P” without its "
            "files first.");
  EXPECT_EQ(status, 409);
  EXPECT_TRUE(fs::exists(file("P", "two")));

  fs::remove(records);  // so that nothing would keep the next start from deleting the project after all
  EXPECT_EQ(core->stop().code, 0);
  core.emplace(home.path());
  // The refused deletions must not have left a mark that would be acted on at the next start. The
  // project is still there and can run.
  EXPECT_EQ(to_text(start(id)["state"]), "starting");
}

/// Only the project's own files are removed. Browsers give their partial files the same names.
TEST_F(ProjectFiles, DeletionInSharedFolder) {
  offer_files("missing\nstalled\nalbum/link\nalbum/2026/1.jpg\nfull/ours\nunwanted\n");
  const fs::path folder = home.path() / "shared";
  // The first two have the names that the core would like for its partial files, and the third
  // shares a folder with one of the project's files.
  for (const char* theirs : {"missing.part", "stalled.part", "full/theirs"}) {
    home.write(folder / theirs, "theirs");
  }
  fs::create_directories(folder / "empty");
  const std::string id = create_project("P", "x", "{}", folder);
  start(id);
  // Four of the six can be finished: "missing" gets a 404, and "stalled" doesn't end.
  wait_until([&] { return ask("GET " + path_of(id))["run"]["counts"]["done"] == Json(4); });
  // The file is discarded while the run is still going. The count falls from 4 to 3 and the run
  // goes on.
  ask("POST " + path_of(id) + "/items/discard", R"({"keys": ["unwanted"]})");
  const Json run = ask("GET " + path_of(id))["run"];
  EXPECT_EQ(to_text(run["state"]) + to_text(run["counts"]["done"]), "running3");
  stop(id);
  EXPECT_EQ(wait_for_end(id), "stopped None");
  // The name "stalled.part" was taken, so the core's partial file got a number. Discarding the
  // item has to remove this one and leave the other.
  EXPECT_TRUE(fs::exists(folder / "stalled (2).part"));
  EXPECT_EQ(repr(ask("POST " + path_of(id) + "/items/discard", R"({"keys": ["stalled"]})")),
            "{'discarded': 1, 'files_removed': 1, 'files_kept': 0}");
  EXPECT_FALSE(fs::exists(folder / "stalled (2).part"));
  home.write(folder / "full/ours.part", "theirs");  // where ours was, before the file was whole
  fs::remove(folder / "album/link");
  // A link to somebody else's file now stands where the project had saved its own. Removing it
  // must not touch the file behind it.
  fs::create_symlink(folder / "full/theirs", folder / "album/link");

  // As if its disk were asleep, until the transaction ends.
  storage::Database db = storage::open_project_db(home.path() / "install/projects" / id);
  wait_until([&] { return can_end_write_ahead_log(db); });  // not while the core still looks at the run's records
  db.execute("BEGIN EXCLUSIVE");
  Client client = core->client();
  // The lock on the project's records holds this request up, so there is time to see how others
  // are refused meanwhile.
  client.send_request("DELETE " + path_of(id) + "?files=true");
  EXPECT_EQ(to_text(start(id)["detail"]), "project 'P' is being deleted");
  EXPECT_EQ(status, 409);
  ask("DELETE " + path_of(id));
  EXPECT_EQ(status, 409);
  db.execute("COMMIT");
  // The three are the picture, "full/ours" and the link. The folders that this leaves empty,
  // "album" and the one in it, go too. "full" stays with the files of others, and "empty" because
  // the project didn't make it.
  EXPECT_EQ(client.receive().summary(), R"(200 {"files_removed":3,"files_kept":0,"folder_removed":false})");
  EXPECT_THAT(names_in(folder),
              ElementsAre("./empty", "./full", "./missing.part", "./stalled.part", "full/ours.part", "full/theirs"));
  ask("GET " + path_of(id));
  EXPECT_EQ(status, 404);
}

/// A kill can't be aimed at the moment between two files. So the test locks the projects' records, which keeps the core
/// from their files until it is killed, and removes one file itself.
TEST_F(ProjectFiles, DeletionContinuesAfterRestart) {
  offer_files("1\n2\n3\n");
  const auto restart = [&] { core.emplace(home.path()); };
  std::map<std::string, std::string> ids;
  std::list<storage::Database> locked;
  std::list<Client> clients;
  // Each project stands for another state after the kill: "here" is half deleted, the folder of
  // "away" can't be reached, and the files of "gone" are already dealt with, so that just its
  // records remain.
  for (const char* name : {"here", "away", "gone"}) {
    ids[name] = create_project(name, "all");
    start(ids[name]);
    EXPECT_EQ(wait_for_end(ids[name]), "completed None");
  }
  for (const auto& [name, id] : ids) {
    storage::Database& db = locked.emplace_back(storage::open_project_db(home.path() / "install/projects" / id));
    wait_until([&] { return can_end_write_ahead_log(db); });
    db.execute("BEGIN EXCLUSIVE");
    clients.emplace_back(core->client()).send_request("DELETE " + path_of(id) + "?files=true");
  }
  storage::Database core_db = storage::open_core_db(home.path() / "install");
  // The deletion is on record before the files are touched. The kill has to come after this entry,
  // or the next start would have nothing to continue.
  wait_until([&] {
    return core_db.value<std::int64_t>("SELECT COUNT(*) FROM core_journal WHERE key = 'project.deletion_begun'") == 3;
  });
  kill(core->process.id(), SIGKILL);
  core->process.wait();
  fs::remove(file("here", "1"));
  home.write(file("here", "2"), "somebody's, who has saved it again since");
  fs::last_write_time(file("here", "2"), fs::file_time_type::clock::now() + std::chrono::seconds(1));  // not at once
  // The path ends with a slash, so parent_path() takes off just that, and gives the folder itself.
  const fs::path away = fs::path(file("away", "")).parent_path();
  // The record of a mount point makes the missing folder look like a disk that isn't connected,
  // and not like one whose files have been deleted.
  core_db.execute("INSERT INTO setting (owner, key, value) VALUES ('mounts', ?, ?)", ids["away"], away.string());
  fs::rename(away, home.path() / "unplugged");
  // The journal now says that the files are done with. The next start must therefore finish the
  // project without touching the folder, where a new file may have an old name.
  core_db.execute("UPDATE core_journal SET key = 'project.files_deleted' WHERE project_id = ? AND key LIKE 'project.%'",
                  ids["gone"]);
  home.write(file("gone", "1"), "somebody's, who has put it there since");
  core_db.close();

  restart();
  // The locks are still held, so the deletion has been taken up again but can't be over. Both
  // requests have to be refused in that state.
  for (const std::string& request : {"POST " + path_of(ids["here"]) + "/run", "DELETE " + path_of(ids["here"])}) {
    EXPECT_EQ(to_text(ask(request)["detail"]), "project 'here' is being deleted");
  }
  // Destroying the connections ends their transactions, and the core can get at the records.
  locked.clear();
  wait_until([&] { return ask("GET /api/projects")["projects"].as<JsonArray>().size() == 1; });
  wait_until([&] { return core->log().find("could not be deleted, and stays") != std::string::npos; });
  for (const JsonObject& record : objects_in(ask("GET /api/trash")["trash"])) {
    EXPECT_EQ(record["files_removed"], Json(true));
  }
  // The first file was gone already, the second was changed later than the project saved it, and
  // the third is removed now.
  EXPECT_THAT(names_in(file("here", "")), ElementsAre("./2"));
  // The files "2" and "3" are still here since the test changed the journal instead of deleting
  // them. They prove that the core didn't look at the folder again.
  EXPECT_THAT(names_in(file("gone", "")), ElementsAre("./1", "./2", "./3"));

  // With its folder back, the project must be usable as before. The failed deletion isn't tried
  // again behind the person's back.
  fs::rename(home.path() / "unplugged", away);
  EXPECT_EQ(core->stop().code, 0);
  restart();
  EXPECT_EQ(to_text(start(ids["away"])["state"]), "starting");
  EXPECT_EQ(wait_for_end(ids["away"]), "completed None");
  EXPECT_THAT(names_in(file("away", "")), ElementsAre("./1", "./2", "./3"));
}

/// One project's folder is on a share, and the other's on a good disk.
class UnreachableShare : public CoreFixture {
 protected:
  UnreachableShare() {
    write_site_plugin(site.address("/"));
    offer_files("a");
    // The lines have the form of Linux's mountinfo: the root is on ext4, and the share is on nfs.
    // The kind of file system marks the one as remote.
    home.write("mounts", fmt::format("1 1 0:1 / / rw - ext4 a rw\n2 1 0:2 / {} rw - nfs b rw\n", share.string()));
    start_core();
  }
  void start_core() {
    core.emplace(home.path(), std::vector<std::string>(),
                 std::vector<std::string>{WITH_ODD_DISKS, "MOUNTS=" + (home.path() / "mounts").string()});
  }

  const fs::path share = home.path() / "share";
  LoopbackSite site{[](LoopbackSite::Visit& visit) { visit.respond("200 OK", "", "x"); }};
};

TEST_F(UnreachableShare, BlocksNeitherOtherProjectsNorStop) {
  const std::string there = create_project("there", "all", "{}", share / "there");
  const std::string here = create_project("here", "all");
  fs::create_directory(share);
  start(there);
  EXPECT_EQ(wait_for_end(there), "completed None");
  // From here until this file is removed, the share is meant to be out of reach.
  home.write("away", "");
  std::list<Client> waiting;
  for (int i = 0; i < 70; ++i) {  // more than the core has threads
    waiting.push_back(core->client());
    waiting.back().send_request("GET /api/projects/" + there + "/items");
  }
  start(here);
  EXPECT_EQ(wait_for_end(here), "completed None");
  // The requests for the share are still waiting at this point. The core has to end properly in
  // spite of them.
  EXPECT_EQ(core->stop().code, 0);
  start_core();
  EXPECT_EQ(ask("GET /api/projects/" + here + "/items")["matched"], Json(1));
  fs::remove(home.path() / "away");
  const Json found = ask("GET /api/projects/" + there + "/items");
  // Once the share answers again, the file is found. The time without it must not have been
  // recorded as a missing file.
  EXPECT_EQ(objects_in(found["items"]).front()["missing"], Json(false));
}

class UnpluggedDisk : public CoreFixture {
 protected:
  UnpluggedDisk() {
    write_site_plugin(site.address("/"));
    offer_files("a\nb\n");
    core.emplace(home.path(), std::vector<std::string>(), std::vector<std::string>{WITH_ODD_DISKS});
  }
  std::string run(const std::string& id) {
    start(id);
    return wait_for_end(id);
  }

  const fs::path folder = home.path() / "stick";
  const UsbStick stick{folder};
  // Declared before the site, whose handler reads it: members are destroyed in reverse order, so
  // the flag outlives the handler. It is atomic since the handler doesn't run in the test's
  // thread.
  std::atomic<bool> is_blocked = false;
  LoopbackSite site{[this](LoopbackSite::Visit& visit) {
    // While the flag is set, the answer for "b" is held back, and "a" goes through. This stops a
    // run between its two files.
    while (is_blocked && visit.request().target == "/b") {
      visit.wait(std::chrono::milliseconds(10));
    }
    visit.respond("200 OK", "", "x");
  }};
};

/// Nothing is saved in the folder below the mount point, and no project with files on the disk is deleted with them.
TEST_F(UnpluggedDisk, RunAndDeletionFail) {
  // The projects differ in when they meet the missing disk: "old" has files on it, "early" was
  // made but hasn't run, and "late" is made when the disk is already gone. All three runs must
  // fail alike.
  const std::string old = create_project("old", "x", "{}", folder / "old");
  const std::string early = create_project("early", "x", "{}", folder / "early");
  EXPECT_EQ(run(old), "completed None");
  stick.unplug();
  const std::string late = create_project("late", "x", "{}", folder / "late");
  for (const std::string& id : {old, early, late}) {
    EXPECT_EQ(run(id), "failed run.disk_away");
  }
  const std::string refusal = fmt::format(
      "the disk with “{}” isn't there, and would bring its files back: connect it first, or delete the "
      "project without its files",
      (folder / "old").string());
  EXPECT_EQ(to_text(ask("DELETE /api/projects/" + old + "?files=true")["detail"]), refusal);
  EXPECT_EQ(to_text(ask("POST /api/projects/" + old + "/items/discard", R"({"keys": ["a"]})")["detail"]), refusal);
  // The project has no files that the disk could bring back, so its deletion needn't wait for the
  // disk.
  EXPECT_EQ(ask("DELETE /api/projects/" + early + "?files=true")["files_removed"], Json(0));
  // With the disk gone, this is the bare folder below the mount point. A file in it would be
  // hidden as soon as the disk is back.
  EXPECT_TRUE(fs::is_empty(folder));

  stick.plug_in();
  EXPECT_EQ(run(late), "completed None");
  EXPECT_EQ(ask("DELETE /api/projects/" + old + "?files=true")["files_removed"], Json(2));
  EXPECT_THAT(names_in(folder), ElementsAre("./late", "late/a", "late/b"));
}

/// The picked downloads folder isn't made below the mount point when somebody saves the settings. Otherwise, a run
/// would complete there.
TEST_F(UnpluggedDisk, SettingsAreSaved) {
  const auto save_settings = [&] {
    ask("PATCH /api/settings/core", R"({"values": {"downloads_dir": ")" + (folder / "downloads").string() + "\"}}");
  };
  save_settings();
  // The second round starts the core while the disk is away, so it can't have seen the folder on
  // the disk since its start.
  for (const bool is_restarted : {false, true}) {
    stick.unplug();
    if (is_restarted) {
      core.emplace(home.path(), std::vector<std::string>(), std::vector<std::string>{WITH_ODD_DISKS});
    }
    save_settings();
    EXPECT_EQ(run(create_project("P", "x")), "failed run.destination_unreachable");
    stick.plug_in();
  }
  // This works for an empty folder only, and throws for a full one, so the failed runs can't have
  // saved anything there. With the disk present, saving the settings makes the folder again.
  fs::remove(folder / "downloads");
  save_settings();
  EXPECT_EQ(run(create_project("P", "x")), "completed None");
}

/// The project stays. Its deletion waits a moment for a run that looks at one of the files.
TEST_F(UnpluggedDisk, UnplugDuringDeletion) {
  const std::string id = create_project("P", "x", "{}", folder / "all");
  EXPECT_EQ(run(id), "completed None");
  is_blocked = true;
  start(create_project("other", "x", R"({"on_existing": "refresh"})", folder / "all"));
  // The first run made two requests, and the refreshing one makes two more. At four, the second
  // run has asked for "b" and is held there, with the shared files in use.
  wait_until([&] { return site.requests().size() == 4; });
  Client client = core->client();
  client.send_request("DELETE /api/projects/" + id + "?files=true");
  // The deletion gets time to begin its wait for the other run. The disk has to vanish during that
  // wait, after the deletion has found it present.
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  stick.unplug();
  EXPECT_THAT(client.receive().summary(), HasSubstr("isn't there, and would bring its files back"));
  is_blocked = false;
  EXPECT_EQ(to_text(ask("GET /api/projects/" + id)["name"]), "P");
}

/// The project stays. Its deletion first tries how the disk treats names, which takes long here.
TEST_F(UnpluggedDisk, UnplugAtStartOfDeletion) {
  core.emplace(home.path(), std::vector<std::string>(), std::vector<std::string>{WITH_ODD_DISKS, "REMOVAL_TAKES=300"});
  const std::string id = create_project("P", "x", "{}", folder / "all");
  EXPECT_EQ(run(id), "completed None");
  Client client = core->client();
  client.send_request("DELETE /api/projects/" + id + "?files=true");
  // Half of the 300 milliseconds that a removal takes here, so the disk goes away in the middle of
  // the first try.
  std::this_thread::sleep_for(std::chrono::milliseconds(150));
  stick.unplug();
  EXPECT_THAT(client.receive().summary(), HasSubstr("isn't there, and would bring its files back"));
  stick.plug_in();
  // Both files are still on record and on the disk, so the refused deletion can simply be
  // repeated.
  EXPECT_EQ(ask("DELETE /api/projects/" + id + "?files=true")["files_removed"], Json(2));
}

TEST_F(UnpluggedDisk, UnplugDuringRun) {
  const std::string id = create_project("P", "x", "{}", folder);
  is_blocked = true;
  start(id);
  // One file is saved and the other is held back by the site. The disk is unplugged between the
  // two.
  wait_until([&] { return ask("GET /api/projects/" + id)["run"]["counts"]["done"] == Json(1); });
  stick.unplug();
  is_blocked = false;
  // The answer for "b" arrives when the disk is gone. The run has to fail, and must not write the
  // file into the folder below the mount point.
  EXPECT_EQ(wait_for_end(id), "failed transfer.folder_unwritable");
  EXPECT_TRUE(fs::is_empty(folder));
  stick.plug_in();
  EXPECT_EQ(run(id), "completed None");
  EXPECT_THAT(names_in(folder), ElementsAre("./a", "./b"));
}

}  // namespace
