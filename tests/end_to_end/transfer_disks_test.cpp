// Disks that fail or are full, and those that store names in their own way.

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <regex>

#include "qv_sdk/text/split.hpp"
#include "tests/build_paths.hpp"
#include "tests/end_to_end/transfer_fixture.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;

/// The other files are fetched, and the journal names those that have failed.
TEST_F(Transfers, DiskErrorsFailSingleFiles) {
  respond("/big", {whole_file('A')});
  respond("/small", {response("200 OK", "", "x")});
  const std::string lines = fmt::format(
      "want('big', '{0}/big')\nwant('small', '{0}/small')\nwant('page/picture', '{0}/small')\n", site.address(""));
  // The size limit belongs to the plug-in's process and its children, so the core keeps its own. A
  // write past byte 100000 fails, which breaks "big" but leaves room for "small".
  write_script("all", "import resource\nresource.setrlimit(resource.RLIMIT_FSIZE, (100000, 100000))\n" + lines);
  start_core();
  // A plain file now has the name of the folder that 'page/picture' needs. That download must
  // fail, and the file must keep its content.
  home.write(file("all", "page"), "old");
  const std::string id = create_project("all", "all");
  start(id);
  // Files that fail don't fail the run: it still ends as completed, without an error code.
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(files("all"), "big.part: broken\npage: old\nsmall: x\n");
  EXPECT_EQ(fs::file_size(file("all", "big.part")), 100000);
  EXPECT_THAT(journal(id), testing::ContainsRegex("download.too_large_for_disk [^\n]*'path': 'big'"));
  EXPECT_THAT(journal(id), HasSubstr(fmt::format("'path': '{}'", file("all", "page").string())));

  respond("/big", {rest_of_file('A')});
  // The new script no longer sets the limit, so the same project can finish "big" from its partial
  // file.
  write_script("all", lines);
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(files("all"), "big: A\npage: old\nsmall: x\n");
  // The second request goes back 65536 bytes from the end of the partial file: 100000 - 65536 =
  // 34464. Starting at 100000 would miss this overlap, and starting at 0 would mean that the
  // partial file was thrown away.
  EXPECT_EQ(requested_offsets(site, "/big"), "0 34464");
}

/// Only the files on the bad sectors fail.
TEST_F(Transfers, DiskWithBadSectors) {
  std::string lines;
  for (const char* name : {"read", "album/begun", "taken", "new"}) {
    respond(fmt::format("/{}", name), {stall});
    lines += fmt::format("want('{}', '{}{}')\n", name, site.address("/"), name);
  }
  write_script("all", lines);
  start_core({WITH_FAILING_DISK});
  // The stalled answers must outlast the wait below. With a shorter timeout the downloads could
  // fail or be retried before the run is stopped.
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  const std::string id = create_project("all", "all");
  start(id);
  for (const char* part : {"read.part", "album/begun.part", "taken.part", "new.part"}) {
    // The run may be stopped only when the four partial files have their full stalled length,
    // because the next run builds on them.
    wait_until([&] { return exists(file("all", part)) && fs::file_size(file("all", part)) == CUT; });
  }
  stop(id);
  EXPECT_EQ(wait_for_end(id), "stopped None");

  // Mode bits tell the failing disk what to do. Entries with set_uid give the input/output errors
  // that are expected below, while "read.part" with set_gid must still end as a complete file.
  // "new.part" gets no mark and shows the normal case.
  fs::permissions(file("all", "read.part"), fs::perms::set_gid, fs::perm_options::add);
  fs::permissions(file("all", "album"), fs::perms::set_uid, fs::perm_options::add);
  // "taken" was begun in the first run, and now an unreadable file has its final name, so it must
  // fail. "other" is wanted for the first time in the next run, so it can move on to the free name
  // "other (2)".
  fs::remove(file("all", "taken.part"));
  home.write(file("all", "taken"), "theirs");
  home.write(file("all", "other"), "theirs");
  for (const char* name : {"taken", "other"}) {
    fs::permissions(file("all", name), fs::perms::set_uid, fs::perm_options::add);
  }
  for (const char* name : {"/read", "/album/begun", "/new"}) {
    // There are two answers because a download may first ask for the rest and then, if its partial
    // file is of no use, for the whole file.
    respond(name, {rest_of_file('A'), whole_file('A')});
  }
  respond("/other", {whole_file('A')});
  write_script("all", lines + fmt::format("want('other', '{}')", site.address("/other")));
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(files("all"), "album/begun.part: broken\nnew: A\nother: theirs\nother (2): A\nread: A\ntaken: theirs\n");
  for (const char* name : {"album/begun", "taken"}) {
    EXPECT_THAT(journal(id), HasSubstr(fmt::format("'path': '{}', 'detail': 'Input/output error'", name)));
  }

  fs::permissions(file("all", "album"), fs::perms::set_uid, fs::perm_options::remove);
  // The number of requests so far is also the index of the first request of the next run.
  const std::size_t requests_before = site.requests().size();
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_THAT(files("all"), HasSubstr("album/begun: A\n"));
  // 84464 is 150000 - 65536, the same overlap as in DiskErrorsFailSingleFiles. So the download
  // continues from the partial file that the failed run left in the marked folder.
  EXPECT_EQ(site.requests().at(requests_before).header("range"), "bytes=84464-");
}

/// A file that is too large for the disk leaves the space to smaller ones.
TEST_F(Transfers, DiskSpaceForFilesThatFit) {
  constexpr std::size_t FILM = 3'000'000;  // twice as much as there is free space
  // The header promises 3000000 bytes, but a third of them comes before the connection goes quiet.
  // This leaves a partial file of 1000000 bytes when the run is stopped.
  respond("/film", {[&](Visit& visit) {
            visit.send(fmt::format("HTTP/1.1 200 OK\r\n{}Content-Length: {}\r\n\r\n{}", TAG, FILM,
                                   std::string(FILM / 3, 'f')));
            visit.wait(std::chrono::minutes(1));
          }});
  respond("/huge", {response("200 OK", "", std::string(5'000'000, 'h'))});
  respond("/small", {whole_file('A')});
  // The list gives "film" a second address, whose small file would fit. Lack of space must not
  // make the download switch to it, or "film" would end with the content "A".
  const std::string lines = fmt::format("want('film', '{0}/film', ['{0}/small'])\n", site.address(""));
  write_script("all", lines + fmt::format("want('huge', '{0}/huge')", site.address("")));
  start_core({WITH_FAILING_DISK});
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 60}})");
  const std::string id = create_project("all", "all");
  start(id);
  const auto has_begun = [&] {
    return exists(file("all", "film.part")) && fs::file_size(file("all", "film.part")) == FILM / 3;
  };
  // Both conditions are needed before the stop: "film" must have a partial file to resume, and
  // "huge" must have been turned down while "film" was still under way.
  wait_until([&] { return has_begun() && contains(items(id), "'huge' 'failed'"); });
  stop(id);
  EXPECT_EQ(wait_for_end(id), "stopped None");
  EXPECT_THAT(journal(id), HasSubstr("download.too_large_for_disk"));
  // "huge" is refused before a partial file is created, so it takes no space from the others.
  EXPECT_FALSE(exists(file("all", "huge.part")));

  respond("/film", {[&](Visit& visit) {
            const std::size_t from = range_begin(visit);
            visit.respond("206 Partial Content",
                          fmt::format("{}Content-Range: bytes {}-{}/{}\r\n", TAG, from, FILM - 1, FILM),
                          std::string(FILM - from, 'f'));
          }});
  write_script("all", lines + fmt::format("for n in range(5):\n want(str(n), '{}')", site.address("/small")));
  // On the folder, set_gid makes the disk too small for the rest of "film". The first round runs
  // with it and the second without, so the same project first has to wait for space and then gets
  // it.
  for (const bool is_small : {true, false}) {
    fs::permissions(file("all", ""), fs::perms::set_gid, is_small ? fs::perm_options::add : fs::perm_options::remove);
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
    // The content of "film" is shown as broken even when it is complete, since it isn't one of the
    // standard bodies. That is why the size is compared separately at the end.
    EXPECT_EQ(files("all"), fmt::format("0: A\n1: A\n2: A\n3: A\n4: A\nfilm{}: broken\n", is_small ? ".part" : ""));
    // In the first round the partial file must keep exactly its 1000000 bytes. In the second it
    // has been renamed, so the check gives false.
    EXPECT_EQ(has_begun(), is_small);
  }
  // Of the 3000000 bytes, 1000000 are on the disk already. The 2000000 that are left appear as 2.
  EXPECT_THAT(journal(id), testing::ContainsRegex("download.no_room [^\n]*'needed': 2, 'free': [01]"));
  EXPECT_EQ(fs::file_size(file("all", "film")), FILM);
}

/// The run ends with one line in its journal, whatever the plug-in does, and can be resumed once the folder is
/// writable.
TEST_F(Transfers, UnwritableFolderEndsRun) {
  constexpr int COUNT = 700;  // more than may be on their way to the disk at once
  const fs::path away = home.path() / "away";
  struct Case {
    std::string name;
    std::string first;                  ///< what the plug-in does at first
    std::function<void()> cause_error;  ///< called before the second file comes
    std::string end;
    std::string folder;
    std::string detail{};
  };
  const std::vector<Case> cases = {
      {"gone", "", [&] { fs::rename(file("gone", ""), away); }, "transfer.folder_unwritable", "Quivane/gone",
       ", 'detail': 'No such file or directory'"},
      {"replaced", "",
       [&] {
         // The folder is moved, not deleted, so that the files in it can be put back for the
         // resumed run.
         fs::rename(file("replaced", ""), away);
         home.write("Downloads/Quivane/replaced", "theirs");
       },
       "transfer.folder_unwritable", "Quivane/replaced", ", 'detail': 'Not a directory'"},
      {"dying", "", [&] { fs::permissions(file("dying", ""), fs::perms::set_uid, fs::perm_options::add); },
       "transfer.folder_unwritable", "Quivane/dying", ", 'detail': 'Input/output error'"},
      {"full", "(ctx.state_dir / 'transfers.changes').symlink_to('/dev/full')", [] {}, "transfer.no_room",
       "plugins/site"},
  };
  // The plug-in waits after its first file until that is done, so at least one file has landed
  // before the error. It then submits the others and idles until it is told to stop, so the run
  // can't end by itself. The call in "finally" tries to finish the run normally, which must not
  // hide the failure.
  const std::string lines = fmt::format(R"(
try:
 for n in range({}):
  want(str(n), f"{}/{{n}}")
  while n == 0 and not ctx.query_items(state="done")["items"]:
   time.sleep(0.01)
 while not ctx.stopping:
  time.sleep(0.01)
finally:
 ctx.finish()
)",
                                        COUNT, site.address(""));
  start_core({WITH_FAILING_DISK});
  for (const auto& [name, first, cause_error, end, folder, detail] : cases) {
    SCOPED_TRACE(name);
    for (int n = 0; n < COUNT; ++n) {
      respond(fmt::format("/{}", n), {response("200 OK", "", "x")});
    }
    // The error strikes while the second file is being answered. The other answer in the list is
    // for the resumed run, which must not cause the error again.
    respond("/1", {[&](Visit& visit) {
                     cause_error();
                     visit.respond("200 OK", "", "x");
                   },
                   response("200 OK", "", "x")});
    write_script("all", first + lines);
    const std::string id = create_project(name, "all");
    std::size_t requests_before = site.requests().size();
    start(id);
    EXPECT_EQ(wait_for_end(id), "failed " + end);
    // The pattern has to match the whole journal, so a second line would fail the test. The dots
    // stand for the braces, which would need escaping both for the formatting and in the pattern.
    EXPECT_THAT(journal(id), testing::MatchesRegex(fmt::format("{} .'folder': '[^']*{}'{}.\n", end, folder, detail)));
    // Fewer requests than files show that the downloads stop early instead of trying the whole
    // queue against a dead folder.
    EXPECT_LT(site.requests().size() - requests_before, COUNT);

    // This applies to the cases "gone" and "replaced". Removing a path that doesn't exist is no
    // error, so the same two lines serve both.
    if (exists(away)) {
      fs::remove(home.path() / "Downloads/Quivane" / name);
      fs::rename(away, home.path() / "Downloads/Quivane" / name);
    }
    fs::permissions(file(name, ""), fs::perms::set_uid, fs::perm_options::remove);
    // Files without the ending ".part" are complete. They are counted now, before the resumed run
    // adds to them.
    const auto landed = std::ranges::count_if(fs::directory_iterator(file(name, "")),
                                              [](const auto& entry) { return entry.path().extension() != ".part"; });
    // This turns the last loop into a single short wait, so the plug-in can end. The loop after
    // the first file reads "while n == 0 and not" and therefore stays as it is. The line in
    // "first" is left out too.
    write_script("all", std::regex_replace(lines, std::regex("while not"), "if not"));
    requests_before = site.requests().size();
    start(id, R"({"resume": true})");
    EXPECT_EQ(wait_for_end(id), "completed None");
    EXPECT_EQ(std::ranges::distance(fs::directory_iterator(file(name, ""))), COUNT);
    // What has landed isn't fetched again, and the rest takes one request per file. With 5 files
    // landed, 695 requests are expected.
    EXPECT_EQ(site.requests().size() - requests_before, COUNT - landed);
  }
}

/// In a shared folder, somebody else may replace a folder by a link after the name of a file was checked.
TEST_F(Transfers, SymbolicLinksAreNotFollowed) {
  const fs::path outside = home.path() / "outside";
  fs::create_directories(outside);
  // The folder is created if the download hasn't done so yet, then moved aside, and a link to
  // "outside" takes its name. The suffix is added to a copy of the path, so "ours" still names the
  // old place.
  const auto replace_by_link = [&](const std::string& folder) {
    const fs::path ours = file("all", folder);
    fs::create_directories(ours);
    fs::rename(ours, fs::path(ours) += " moved");
    fs::create_directory_symlink(outside, ours);
  };
  respond("/small", {[&](Visit& visit) {
            replace_by_link("new");
            visit.respond("200 OK", "", "evil");
          }});
  respond("/large", {[&](Visit& visit) {
            visit.send(response_head(TAG) + body('A').substr(0, CUT));
            // Without this wait the folder could be replaced before the partial file exists, which
            // would only repeat the case of "/small".
            wait_until([&] { return exists(file("all", "begun/large.part")); });
            replace_by_link("begun");
            visit.send(body('A').substr(CUT));
          }});
  write_script("all",
               fmt::format("want('new/small', '{0}/small')\nwant('begun/large', '{0}/large')", site.address("")));
  start_core();
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_TRUE(fs::is_empty(outside));
  // The open partial file moved along with its folder and received the remaining bytes there, so
  // its content is complete. It keeps the ending ".part" because its folder can't be reached under
  // the old name any more.
  EXPECT_EQ(files("all"), "begun moved/large.part: A\n");
  EXPECT_EQ(items(id), "'begun/large' 'failed' None None\n'new/small' 'failed' None None\n");
}

/// The limit is in bytes: 86 Chinese characters are too many for a name.
TEST_F(Transfers, LongNames) {
  respond("/x", {response("200 OK", "", "x")});
  // The folder name has 100 characters of 3 bytes, thus 300 bytes, and the file name has 252 + 4 =
  // 256. Both exceed 255 bytes.
  write_script("all", fmt::format("want('\u91ce' * 100 + '/' + 'x' * 252 + '.png', '{}')", site.address("/x")));
  start_core();
  const std::string id = create_project("all", "all");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  // 85 characters of 3 bytes make exactly 255 bytes, so no character is cut in two.
  std::string album;
  for (int i = 0; i < 85; ++i) {
    album += "\xE9\x87\x8E";
  }
  // The file name loses one "x" and keeps its extension: 251 + 4 = 255 bytes.
  EXPECT_EQ(files("all"), fmt::format("{}/{}.png: x\n", album, std::string(251, 'x')));
}

// A name can change when it is stored: here the dot at the end of a file or folder name is lost.
// "notes." and "notes" then collide, and the later one must get a number instead of replacing the
// other.
TEST_F(Transfers, NamesAsTheDiskStoresThem) {
  for (const char version : std::string("ABC")) {
    respond(std::string("/") + version, {whole_file(version)});
  }
  write_script("all",
               fmt::format("want('notes.', '{0}A')\nwant('notes', '{0}B')\nwant('etc./x', '{0}C')", site.address("/")));
  start_core({WITH_ODD_DISKS});
  const std::string id = create_project_in(file("ignores-case", "all"), "all", "recognise");
  start(id);
  EXPECT_EQ(wait_for_end(id), "completed None");
  EXPECT_EQ(files("ignores-case/all"), "etc/x: C\nnotes: A\nnotes (2): B\n");
  // The items must record the path as stored, while their keys keep the dot.
  EXPECT_EQ(items(id),
            "'etc./x' 'done' 'etc/x' 200000\n'notes' 'done' 'notes (2)' 200000\n'notes.' 'done' 'notes' 200000\n");
}

// The script asks for "ü" as one character, but the disk lists it as "u" with a combining mark.
// Comparing names byte by byte would miss the project's own files.
TEST_F(Transfers, NamesOnDiskThatDecomposesThem) {
  respond("/A", {whole_file('A')});
  respond("/B", {whole_file('B')});
  write_script("all",
               fmt::format("want('\u00fc', '{0}A', key='A')\nwant('\u00fc', '{0}B', key='B')", site.address("/")));
  start_core({WITH_ODD_DISKS});
  // The first round downloads both files. The second has a new project in the same folder, which
  // must recognise them. Running each project twice shows that a repeated run neither adds copies
  // nor reports them again.
  for (int round = 0; round < 2; ++round) {
    const std::string id = create_project_in(file("decomposes", "all"), "all", "recognise");
    for (int run = 0; run < 2; ++run) {
      start(id);
      EXPECT_EQ(wait_for_end(id), "completed None");
    }
    EXPECT_EQ(journal(id), round == 0 ? "" : "transfer.recognised {'count': 2}\n");
    EXPECT_EQ(files("decomposes/all"), "u\u0308: A\nu\u0308 (2): B\n");
    // Without "files=true" the files stay, which the second round depends on.
    ask("DELETE /api/projects/" + id);
  }
}

// The folders "Cats" and "cats" are one on this disk, so two projects share it. Their three names
// differ only in case and need three different numbers.
TEST_F(Transfers, NamesThatDifferOnlyInCase) {
  for (const char version : std::string("ABC")) {
    respond(std::string("/") + version, {whole_file(version)});
  }
  write_script("Cats", fmt::format("want('Logo.png', '{0}A')\nwant('logo.png', '{0}B')", site.address("/")));
  write_script("cats", fmt::format("want('LOGO.PNG', '{}C')", site.address("/")));
  start_core({WITH_ODD_DISKS});
  std::vector<std::string> ids;
  for (const char* name : {"Cats", "cats"}) {
    ids.push_back(create_project_in(file("ignores-case", name), name, "recognise"));
    start(ids.back());
    EXPECT_EQ(wait_for_end(ids.back()), "completed None");
  }
  // The items keep the case that the plug-in asked for, although the disk lists the names in lower
  // case.
  EXPECT_EQ(items(ids[0]), "'Logo.png' 'done' 'Logo.png' 200000\n'logo.png' 'done' 'logo (2).png' 200000\n");
  EXPECT_EQ(files("ignores-case/cats"), "logo (2).png: B\nlogo (3).png: C\nlogo.png: A\n");
  ask("DELETE /api/projects/" + ids[0] + "?files=true");
  // Deleting the first project with its files must spare the file of the other project in the same
  // folder.
  EXPECT_EQ(files("ignores-case/cats"), "logo (3).png: C\n");
}

}  // namespace
