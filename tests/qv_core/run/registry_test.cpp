/*
 * Checks how the records that a plug-in sends become rows, counts and journal lines of a project.
 * Frames are parsed, the files they name are looked up on the disk, and both go to the registry,
 * which writes the rows and reports for each frame what landed or ended. Two registries for
 * different plug-ins share one database, so the tests can see what is kept apart. A registry keeps
 * its counts in memory, so a test that sets states by SQL has to put a new one in its place.
 */
#include "qv_core/run/registry.hpp"

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <array>
#include <tuple>

#include "qv_core/run/item_meta.hpp"
#include "qv_core/run/status.hpp"
#include "qv_sdk/protocol.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "tests/qv_core/storage/storage.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/temporary_folder.hpp"

namespace {

using namespace qv_core;
using namespace qv_core::run;
using namespace qv_sdk::text;
using testing::HasSubstr;
using namespace std::literals;

class ProjectRegistryTest : public testing::Test {
 protected:
  // Runs after each test of the fixture, so whatever a test did through the registries must have
  // left their kept counts equal to freshly read ones.
  void TearDown() override { check_counts(); }

  /// Compares the counts that were kept during the test with fresh ones.
  void check_counts() {
    for (auto* const registry : {&site, &other}) {
      ProjectRegistry fresh(db, registry == &site ? "site" : "other");
      EXPECT_EQ(repr((*registry)->counts().to_dict()), repr(fresh.counts().to_dict()));
      EXPECT_EQ((*registry)->latest_landed(), fresh.latest_landed());
    }
  }

  /// Each text holds the records of one frame.
  ApplyResult send(std::optional<ProjectRegistry>& to, const std::vector<std::string>& frames) const {
    // The brackets turn the records of a frame into a JSON array. The disk is looked at for all
    // frames together, before the registry writes anything.
    std::vector<JsonArray> read(frames.size());
    std::ranges::transform(frames, read.begin(),
                           [](const std::string& frame) { return read_json('[' + frame + ']').as<JsonArray>(); });
    return to->apply(read, find_files_of(read, home.path(), ""));
  }

  /// Applies one frame, and returns the result.
  Applied say(const std::string& records) {
    // With one frame sent, a failure means that none was written, so it is reported together with
    // the records.
    ApplyResult written = send(site, {records});
    EXPECT_FALSE(written.failure) << records;
    return written.frames.empty() ? Applied() : written.frames.front();
  }

  std::string column(std::string_view name) { return table(db, fmt::format("SELECT {} FROM item ORDER BY seq", name)); }
  // The journal gives its newest entry first, so expected texts read backwards in time.
  std::string lines() {
    std::string all;
    for (const Json& line : site->journal().entries(100)) {
      all += fmt::format("{} {} {}\n", to_text(line["category"]), to_text(line["key"]), repr(line["params"]));
    }
    return all;
  }

  const TemporaryFolder home;
  storage::Database db = storage::open_project_db(home.path());
  // Optional, so that emplace() can play a later run: the new registry knows just what is in the
  // database.
  std::optional<ProjectRegistry> site{std::in_place, db, "site", home.path()};
  std::optional<ProjectRegistry> other{std::in_place, db, "other", home.path()};
  LogCapture logged{qv_sdk::LogLevel::WARNING};
  // Grows with each file that RecognisedPathsUntilFileIsFetched writes, so a rewritten file has
  // another size and counts as changed.
  std::size_t length = 0;
};

TEST_F(ProjectRegistryTest, ApplyAnnouncedAndLandedFile) {
  home.write("album/photo.webm", "12345");
  // The category and the name of the partial file come from relative_path: "video" from ".webm",
  // although the hint and the address end in ".jpg". The key loses its spaces. Of the transport
  // just the Referer may reach the database, since cookies, unknown headers and passwords are
  // secrets.
  constexpr auto ANNOUNCED = R"({"kind": "item", "key": " k ", "url": "u?a=.jpg", "name_hint": "photo.JPG",
      "relative_path": "album/photo.webm", "size_hint": 7, "position": 2, "source_ref": {"é": 1}, "meta": {"a": 1},
      "transport": {"headers": {"Referer": "r", "Cookie": "S3CRET", "X-Api-Key": "S3CRET"}, "password": "S3CRET"}})";
  constexpr auto LANDED = R"({"kind": "item", "key": "k", "url": "u", "path": "album/photo.webm", "outside": true})";
  EXPECT_TRUE(say(ANNOUNCED).landed.empty());
  EXPECT_EQ(table(db,
                  "SELECT state, category, part_path, size_hint, position, transport, source_ref, seq, outside "
                  "FROM item"),
            R"('active' 'video' 'album/photo.webm.part' 7 2 '{"headers": {"Referer": "r"}}' '{"\\u00e9": 1}' 1 0)"
            "\n");
  EXPECT_EQ(site->counts().active, 1);

  // The same file is announced again and lands within one frame. Its size is read from the disk,
  // 5, and not taken from the hint, 7.
  const Applied applied = say(std::string(ANNOUNCED) + ',' + LANDED);
  ASSERT_EQ(applied.landed.size(), 1);
  EXPECT_EQ(applied.landed[0].size, 5);
  EXPECT_EQ(applied.snapshot.latest_landed, 1);
  const std::string landed =
      table(db, "SELECT state, path, part_path, size, landed_seq, outside, updated_at FROM item");
  EXPECT_THAT(landed, HasSubstr("'done' 'album/photo.webm' None 5 1 1 '20"));

  // The source may still add to the description, but the file stays as it was.
  EXPECT_TRUE(say(R"({"kind": "item", "key": "k", "url": "new", "path": "elsewhere", "published_at": "2020",
                      "meta": {"b": 2}})")
                  .landed.empty());
  EXPECT_EQ(table(db, "SELECT state, path, part_path, size, landed_seq, outside, updated_at FROM item"), landed);
  EXPECT_EQ(table(db, "SELECT url, published_at FROM item"), "'u' '2020'\n");
  // The new fields replace the old ones as a whole, so "a" is gone.
  EXPECT_EQ(repr(*meta_of(db, "site", "k")), "{'fields': {'b': 2}, 'dropped': 0}");
  EXPECT_EQ(meta_of(db, "other", "k"), std::nullopt);
}

/// A plug-in that fetches by itself may go on in the empty folder, which is on another disk.
TEST(FindFilesOfRecords, DiskHasGone) {
  const TemporaryFolder stick;
  stick.write("film", "");
  const auto look = [&](const std::string& record) {
    const std::vector<JsonArray> frames{read_json('[' + record + ']').as<JsonArray>()};
    return find_files_of(frames, stick.path(), stick.path()).size();
  };
  // A record without a path needs nothing from the disk and passes. The other is refused although
  // "film" is there, because the folder that should be a mounted disk is an ordinary one.
  EXPECT_EQ(look(R"({"key": "a"})"), 0);
  EXPECT_THROW(look(R"({"key": "a", "path": "film"})"), RunError);
}

TEST_F(ProjectRegistryTest, ChangedFileLandsAgain) {
  using namespace std::chrono;
  constexpr auto RECORD = R"({"kind": "item", "key": "k", "url": "u", "path": "photo.jpg"})";
  home.write("photo.jpg", "12345");
  home.write("elsewhere", "123456789");
  say(std::string(RECORD) + R"(, {"kind": "item", "key": "next", "url": "u", "path": "elsewhere"})");

  // Stamps in the database end at the millisecond. A file modified 999 microseconds later still
  // falls into .123 and must count as unchanged, while a full millisecond more makes it new.
  // Another size is enough by itself, even if the file is older than the stamp.
  const sys_time<nanoseconds> landed = sys_days(2026y / 3 / 1) + 10h + 123ms;
  const std::tuple<const char*, sys_time<nanoseconds>, bool> cases[] = {
      {"12345", landed - 1h, false},
      {"12345", landed + 999us, false},  // within the stamp's millisecond
      {"12345", landed + 1ms, true},
      {"123456", landed - 1h, true},
      {"12345", sys_days(2075y / 1 / 1), true},  // written by another machine, whose clock is ahead
  };
  for (const auto& [content, modified, lands] : cases) {
    // Puts the row back to the landing of March. The empty category shows afterwards whether the
    // row was written anew.
    db.execute("UPDATE item SET size = 5, category = '', updated_at = '2026-03-01T10:00:00.123+00:00'");
    home.write("photo.jpg", content);
    std::filesystem::last_write_time(home.path() / "photo.jpg", file_clock::from_sys(modified));
    EXPECT_EQ(say(RECORD).landed.size(), lands);
    // The same record again must find nothing new. That includes the file dated 2075, which would
    // otherwise land at each refresh, as the present time never catches up with it.
    const Applied unchanged = say(RECORD);
    EXPECT_TRUE(unchanged.landed.empty());
    EXPECT_THAT(unchanged.ended, testing::ElementsAre("k"));  // or its name stays reserved until the run ends
    // A file that lands again keeps its landed_seq of 1, and its size, category and stamp are
    // renewed. An unchanged one keeps the row as it was.
    EXPECT_EQ(table(db, "SELECT size, category, landed_seq, updated_at > '2026-03-02' FROM item WHERE key = 'k'"),
              lands ? fmt::format("{} 'picture' 1 1\n", std::string_view(content).size()) : "5 '' 1 0\n");
  }
  // "elsewhere" exists, but "k" is on record with another path, so naming it doesn't make "k"
  // land.
  EXPECT_TRUE(say(R"({"kind": "item", "key": "k", "url": "u", "path": "elsewhere"})").landed.empty());
}

/// A refresh marks each file that it finds unchanged as recognised, including the project's own.
TEST_F(ProjectRegistryTest, RecognisedPathsUntilFileIsFetched) {
  // The key serves as the path too. The file is rewritten with one more byte each time.
  const auto landed = [&](const std::string& key, const char* more = "") {
    home.write(key, std::string(++length, 'x'));
    say(fmt::format(R"({{"kind": "item", "key": "{0}", "url": "u", "path": "{0}"{1}}})", key, more));
  };
  constexpr auto RECOGNISED = R"(, "recognised": true)";
  landed("theirs", RECOGNISED);
  landed("ours");
  db.execute("UPDATE item SET resume = '{\"validator\": null}' WHERE key = 'ours'");  // by an older version
  // Twice, since the first refresh must not leave behind anything that makes the second one take
  // "ours" for recognised.
  for (int i = 0; i < 2; ++i) {
    EXPECT_THAT(site->recognised_paths(), testing::ElementsAre("theirs"));
    landed("theirs", RECOGNISED);
    landed("ours", RECOGNISED);
  }
  site->reconcile();
  EXPECT_THAT(site->recognised_paths(), testing::ElementsAre("theirs"));
  // Landing without the mark means that the project has now fetched the file itself, so it leaves
  // the list.
  landed("theirs");
  EXPECT_THAT(site->recognised_paths(), testing::IsEmpty());
}

TEST_F(ProjectRegistryTest, ThumbnailStateByFileVersion) {
  home.write("a.mp4", "1");
  say(R"({"kind": "item", "key": "k", "url": "u"}, {"kind": "item", "key": "k", "url": "u", "path": "a.mp4"})");
  // An old stamp, to show that what is learned about a file doesn't pass for a change of the file.
  db.execute("UPDATE item SET updated_at = '2020'");
  const auto state = [&] {
    const auto known = site->thumbs().thumb_state("k").value();
    return fmt::format("{}{}{}", known.has_file() ? "file" : "", known.fresh() ? " fresh" : "",
                       known.refused() ? " refused" : "");
  };
  const auto note = [&](const qv_core::thumbs::MediaProperties& found) {
    site->thumbs().note(std::vector<ThumbRecords::Outcome>{{"k", found}});
  };
  constexpr auto LEARNED = "width, height, duration, category, updated_at";
  EXPECT_EQ(state(), "file");
  note({.has_picture = true, .width = 3, .height = 2});
  EXPECT_EQ(state(), "file fresh");
  // No picture was found: the file is refused, but the 3 x 2 learned before stay.
  note({});
  EXPECT_EQ(state() + ' ' + column(LEARNED), "file refused 3 2 None 'video' '2020'\n");
  // Sound alone has no size, so width and height are cleared and "video" becomes "audio".
  note({.duration = 12, .audio_only = true});
  EXPECT_EQ(column(LEARNED), "None None 12 'audio' '2020'\n");

  // The new name makes the earlier result void, so the file waits for a thumbnail again.
  site->files().rename("k", "b.mp4");
  EXPECT_EQ(state(), "file");
  EXPECT_FALSE(other->thumbs().thumb_state("k"));
  // Unlike thumb_state, this looks at the files of the whole project, whichever plug-in they
  // belong to.
  EXPECT_EQ(other->thumbs().representatives(std::array<std::string_view, 2>{"jpg", "mp4"}, 1).at(0).path, "b.mp4");
}

TEST_F(ProjectRegistryTest, ItemStateTransitions) {
  constexpr std::string_view STATES[] = {"pending", "active", "done", "failed", "filtered", "cancelled", "discarded"};
  const auto record = [](std::string_view key, std::string_view more) {
    return fmt::format(R"({{"kind": "item", "key": "{}", "url": "u"{}}})", key, more);
  };
  // Makes one file for each state, with the state as its key, and applies the step to each. The
  // new registry is asked for its counts before the steps, so they must be carried along rightly:
  // had it counted afterwards, a mistake would not show.
  const auto all_after = [&](const std::function<void(std::string_view)>& step) {
    db.execute("DELETE FROM item");
    for (const std::string_view state : STATES) {
      say(record(state, ""));
      db.execute("UPDATE item SET state = ? WHERE key = ?", state, state);
    }
    site.emplace(db, "site", home.path());
    site->counts();
    for (const std::string_view state : STATES) {
      step(state);
    }
    check_counts();
    std::string after = column("state");
    std::ranges::replace(after, '\n', ' ');
    return after;
  };
  EXPECT_EQ(all_after([&](auto key) { say(record(key, "")); }),
            "'pending' 'active' 'done' 'failed' 'filtered' 'cancelled' 'discarded' ");
  const auto say_in_a_later_run = [&](const std::string& said) {
    // A start in "9999" is later than the stamps of the rows, so they all seem to come from an
    // earlier run. A failed file is then tried again, but not within the run in which it failed.
    site.emplace(db, "site", home.path(), "9999");  // when it began
    say(said);
  };
  EXPECT_EQ(all_after([&](auto key) { say_in_a_later_run(record(key, "")); }),
            "'pending' 'active' 'done' 'active' 'filtered' 'cancelled' 'discarded' ");
  const std::string there = R"(, "path": "p")";
  // A file that has landed overrules even a cancellation. Filtered and discarded files stay so,
  // except that a later run may bring back a discarded one.
  EXPECT_EQ(all_after([&](auto key) { say(record(key, there)); }),
            "'done' 'done' 'done' 'done' 'filtered' 'done' 'discarded' ");
  EXPECT_EQ(all_after([&](auto key) { say_in_a_later_run(record(key, there)); }),
            "'done' 'done' 'done' 'done' 'filtered' 'done' 'done' ");
  // A failure overrules what was there, even "done", but not what a person has discarded.
  EXPECT_EQ(all_after([&](auto key) {
              say(fmt::format(R"({{"kind": "resolution", "key": "{}", "result": "failed"}})", key));
            }),
            "'failed' 'failed' 'failed' 'failed' 'failed' 'failed' 'discarded' ");
  std::string outcomes;
  // Files that are finished keep their state and are reported as such. A discarded one becomes
  // cancelled.
  EXPECT_EQ(all_after([&](auto key) { outcomes += repr(site->cancel(std::vector{std::string(key)})); }),
            "'cancelled' 'cancelled' 'done' 'failed' 'filtered' 'cancelled' 'cancelled' ");
  EXPECT_EQ(outcomes,
            "{'pending': 'cancelled'}{'active': 'cancelled'}{'done': 'already_finished'}{'failed': 'already_finished'}"
            "{'filtered': 'already_finished'}{'cancelled': 'cancelled'}{'discarded': 'cancelled'}");
  EXPECT_EQ(repr(site->cancel(std::vector<std::string>{"nobody"})), "{'nobody': 'unknown'}");
  // A step that does nothing, to begin again with one file in each state.
  all_after([](auto) {});
  // The active file goes back to pending. Together with the one that was pending already, that
  // makes the two given up next.
  EXPECT_EQ(site->release_in_flight(), 1);
  EXPECT_EQ(site->give_up_on_unresolved(), 2);
  // Sorted by key. Failed, filtered and cancelled files are not in it, so a plug-in may offer them
  // again.
  EXPECT_EQ(repr(site->skip_list()), "{'keys': ['discarded', 'done'], 'cursor': None}");
}

TEST_F(ProjectRegistryTest, InvalidFrameIsRolledBack) {
  // The third frame holds a text instead of an object. Its item "b" and the group "later" must
  // vanish with it, and the fourth frame is not tried, so results exist for the first two. In the
  // second, the later checkpoint decides whether the run can be resumed.
  const ApplyResult written =
      send(site,
           {R"({"kind": "group", "id": "g"}, {"kind": "item", "key": "a", "url": "u", "parent": "g"})",
            R"({"kind": "checkpoint"}, {"kind": "checkpoint", "resumable": false}, {"kind": "outcome", "result": "x"})",
            R"({"kind": "item", "key": "b", "url": "u", "parent": "later"}, "no record")",
            R"({"kind": "item", "key": "c", "url": "u"})"});
  EXPECT_EQ(column("key, group_id"), "'a' 'g'\n");
  EXPECT_EQ(table(db, "SELECT id FROM item_group"), "'g'\n");
  ASSERT_EQ(written.frames.size(), 2);
  // Taken after the first frame, when "a" was the one file.
  EXPECT_EQ(written.frames[0].snapshot.counts.total, 1);
  EXPECT_EQ(written.frames[1].resumable, false);
  EXPECT_EQ(repr(*written.frames[1].outcome), "{'kind': 'outcome', 'result': 'x'}");
  EXPECT_EQ(refusal<qv_sdk::ProtocolError>([&] { std::rethrow_exception(written.failure); }),
            "record must be a JSON object, got str");
}

TEST_F(ProjectRegistryTest, GroupsAnnouncedLateOrNever) {
  // Files may name a group before it is announced, or never. " g " is trimmed and " " counts as no
  // group, while "d" gets its group from the later record, the one with which it lands.
  say(R"({"kind": "item", "key": "a", "url": "u", "parent": " g "},
         {"kind": "item", "key": "b", "url": "u", "parent": " "},
         {"kind": "item", "key": "c", "url": "u", "parent": "lost"}, {"kind": "item", "key": "d", "url": "u"},
         {"kind": "item", "key": "d", "url": "u", "parent": "lost", "path": "d"})");
  // "g" is under "top" and "mid" under "g", so "top" under "mid" would close the circle. Just that
  // last link is refused: "top" keeps its name and has no parent. A group without a name is shown
  // by its id.
  say(R"({"kind": "group", "id": "g", "name": "G", "parent": "top"}, {"kind": "group", "id": "mid", "parent": "g"},
         {"kind": "group", "id": "top", "name": "Top", "parent": "mid"})");
  EXPECT_EQ(column("key, group_id"), "'a' 'g'\n'b' None\n'c' 'lost'\n'd' 'lost'\n");
  EXPECT_EQ(table(db, "SELECT id, parent_id, name, plugin_id FROM item_group WHERE id != 'lost' ORDER BY id"),
            "'g' 'top' 'G' 'site'\n'mid' 'g' 'mid' 'site'\n'top' None 'Top' 'site'\n");
  EXPECT_EQ(logged.take(), "ignoring group 'top': parent 'mid' would make a cycle\n");

  site->warn_of_missing_groups("run");
  EXPECT_EQ(logged.take(), "group 'lost' was never announced. Files that name it: 2, such as 'c'\n");
  // 101 groups with a parent each that nobody announces, and "lost" from before, make 102 missing
  // ones. The warnings stop after 100, which leaves 2 to be summed up.
  for (int number = 0; number < 101; ++number) {
    say(fmt::format(R"({{"kind": "group", "id": "{0}", "parent": "of {0}"}})", number));
  }
  site->warn_of_missing_groups("run");
  EXPECT_THAT(logged.take(), testing::EndsWith("Files that name it: 0\n2 more groups were never announced\n"));
}

/// The trigger fails once, as a database does that another program has locked for a moment.
TEST_F(ProjectRegistryTest, RetryFramesOneByOneAfterFailure) {
  // Inserting "a" raises the number of changes by one, so the first attempt at "b" meets the
  // condition and aborts. SQLite doesn't take that number back with a rollback, so the repeated
  // attempt finds it higher and passes. The seq values 1 and 2 then show that nothing of the first
  // attempt has remained.
  db.execute(fmt::format(R"(CREATE TRIGGER once BEFORE INSERT ON item WHEN NEW.key = 'b' AND total_changes() = {} + 1
                            BEGIN SELECT RAISE(ABORT, 'away'); END)",
                         db.value<std::int64_t>("SELECT total_changes()")));
  const ApplyResult written =
      send(site, {R"({"kind": "item", "key": "a", "url": "u"})", R"({"kind": "item", "key": "b", "url": "u"})"});
  EXPECT_FALSE(written.failure);
  EXPECT_EQ(written.frames.size(), 2);
  EXPECT_EQ(column("key, seq"), "'a' 1\n'b' 2\n");
}

TEST_F(ProjectRegistryTest, InvalidRecordsAreIgnored) {
  // Unlike a record that is no object, each of these costs just itself: it is logged and skipped,
  // and "good" at the end is still stored. A path may leave the project's folder neither by ".."
  // nor by a drive letter.
  say(R"({"kind": "Item"}, {}, {"kind": "item", "key": " "}, {"kind": "group", "id": ""}, {"kind": "resolution"},
         {"kind": "resolution", "key": "k", "result": "lost"},
         {"kind": "item", "key": "up", "url": "u", "path": "../x"},
         {"kind": "item", "key": "root", "url": "u", "relative_path": "C:/x"},
         {"kind": "group", "id": "a"}, {"kind": "group", "id": "b", "parent": "a", "name": "B"},
         {"kind": "group", "id": "a", "parent": "b"}, {"kind": "item", "key": "good", "url": "u"})");
  EXPECT_EQ(column("key"), "'good'\n");
  // "a" stays without a parent, since "b" already lies within it.
  EXPECT_EQ(table(db, "SELECT id, parent_id, name FROM item_group ORDER BY id"), "'a' None 'a'\n'b' 'a' 'B'\n");
  const std::string log = logged.take();
  for (const char* line :
       {"ignoring a record of unknown kind 'Item'", "ignoring a record of unknown kind None",
        "ignoring an item with no key", "ignoring a group with no id", "ignoring a resolution with no key",
        "ignoring a resolution of unknown result 'lost' for 'k'", "ignoring item 'up': path",
        "ignoring item 'root': ", "ignoring group 'a': parent 'b' would make a cycle"}) {
    EXPECT_THAT(log, HasSubstr(line));
  }
}

TEST_F(ProjectRegistryTest, JournalOfFailedAndFilteredFiles) {
  // The name comes from the last part of the address, without its query, or from the key if there
  // is no row. An address among the params goes before that of the item. The last resolution gives
  // no reason and so leaves no line.
  say(R"({"kind": "item", "key": "k", "url": "https://a/b/index?x", "outside": true},
         {"kind": "resolution", "key": "k", "result": "failed", "reason_key": "download.gone", "params": {"url": "real"}},
         {"kind": "resolution", "key": "no/row?x", "result": "failed"},
         {"kind": "resolution", "key": "k", "result": "filtered", "reason_key": "too.small"},
         {"kind": "resolution", "key": "k", "result": "filtered"})");
  EXPECT_EQ(lines(),
            "filter too.small {'key': 'k', 'name': 'index', 'url': 'https://a/b/index?x'}\n"
            "error download.failed {'key': 'no/row?x', 'name': 'no/row?x', 'url': ''}\n"
            "error download.gone {'key': 'k', 'name': 'index', 'url': 'real'}\n");
  send(site, {R"({"kind": "outcome", "result": "failed", "error_key": "first", "params": {"a": 1}})",
              R"({"kind": "resolution", "key": "k", "result": "filtered", "reason_key": "second"})"});
  EXPECT_THAT(lines(), testing::MatchesRegex("filter second [^\n]+\nrun first .'a': 1.\n(.|\n)+"));
  EXPECT_EQ(site->journal().entries(10, "error").size(), 2);
  // Three lines from the first frame and two from the next make five. Keeping two removes three,
  // and a second trim finds nothing to do.
  EXPECT_EQ(site->journal().trim(2), 3);
  EXPECT_EQ(site->journal().trim(2), 0);
  EXPECT_THAT(site->journal().entries(1).at(0)["at"].as<std::string>(),
              testing::MatchesRegex(R"([0-9-]{10}T[0-9:]{8}\.[0-9]{3}\+00:00)"));
}

TEST_F(ProjectRegistryTest, JournalHasOneCrashForEachRun) {
  const JsonObject why{{"error", "E"}, {"detail", "d"}};
  site->journal().write("plugin.crashed", why);  // by a worker that was killed before it could report this
  db.execute("UPDATE journal SET at = '2001-01-01T00:00:00.000+00:00'");
  // The run begins one millisecond after the stamp of the first crash, which therefore belongs to
  // the run before.
  site.emplace(db, "site", home.path(), "2001-01-01T00:00:00.001+00:00");
  site->journal().write("plugin.crashed", why);
  site->journal().write("plugin.crashed", {{"error", "another"}});
  // The outcome tells of the crash that this run has already written, so its line takes the place
  // of that one. The same crash in the earlier run and the crash with another error stay.
  say(R"({"kind": "outcome", "result": "failed", "error_key": "plugin.crashed", "params": {"error": "E", "detail": "d"}})");
  EXPECT_EQ(lines(),
            "run plugin.crashed {'error': 'E', 'detail': 'd'}\n"
            "None plugin.crashed {'error': 'another'}\n"
            "None plugin.crashed {'error': 'E', 'detail': 'd'}\n");
}

TEST_F(ProjectRegistryTest, ItemsOfTwoPlugins) {
  const std::string both = R"({"kind": "item", "key": "both", "url": "u", "path": "p"})";
  send(other,
       {R"({"kind": "item", "key": "both", "url": "u"}, {"kind": "item", "key": "old", "url": "u", "path": "q"})"});
  // The other plug-in announced "both" first, so the row stays its own even though the file lands
  // here. The query below therefore finds just "mine".
  say(both + R"(, {"kind": "item", "key": "mine", "url": "u"})");
  other.emplace(db, "other", home.path());  // its counts don't include what other registries have written
  EXPECT_EQ(repr(site->query({})),
            "{'items': [{'key': 'mine', 'state': 'active', 'path': None, 'size': None}], 'cursor': None}");
  EXPECT_EQ(repr(other->query({.states = {"done"}, .paths = {"p", "x"}})["items"]),
            "[{'key': 'both', 'state': 'done', 'path': 'p', 'size': 0}]");
  EXPECT_EQ(site->latest_landed(), 0);
  // "old" landed as 1 and "both" as 2. Holdings, in contrast, cover the files of both plug-ins.
  EXPECT_EQ(other->latest_landed(), 2);
  EXPECT_EQ(site->holdings().files, 2);
  EXPECT_EQ(site->release_in_flight(), 1);
}

/// Few items are found by another index than many. The results must be the same.
TEST_F(ProjectRegistryTest, SkipListPagesOfFewAndManyItems) {
  for (const int count : {30, 12'000}) {
    db.execute("DELETE FROM item");
    // Makes half as many rows again as are wanted, because each third is failed and not in the
    // list: of 45 rows, 30 remain. Keys are numbered downwards, from 44 to 0, so reading in the
    // order of insertion would come out unsorted.
    db.execute(R"(INSERT INTO item (key, plugin_id, state, created_at, updated_at)
        WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < ?)
        SELECT printf('%06d', ? - n), 'site', CASE n % 3 WHEN 0 THEN 'failed' WHEN 1 THEN 'done' ELSE 'discarded' END,
               '', '' FROM number)",
               count * 3 / 2, count * 3 / 2);
    std::vector<std::string> walked;
    std::string cursor;
    int pages = 0;
    do {
      // A fifth of the files per page gives five full pages, then an empty one that ends the walk.
      // The cursor of one page is where the next begins.
      const JsonObject page = site->skip_list(cursor, count / 5);
      std::ranges::move(texts_in(page["keys"]), std::back_inserter(walked));
      cursor = optional_text(page["cursor"]).value_or("");
      ++pages;
    } while (!cursor.empty());
    EXPECT_EQ(pages, 6);  // the last full page can't know that it is the last
    EXPECT_EQ(walked.size(), count);
    EXPECT_TRUE(std::ranges::is_sorted(walked));
    // A limit below 1 is raised to 1.
    EXPECT_EQ(site->query({.limit = -3})["items"].as<JsonArray>().size(), 1);
    // The rows are deleted by SQL in the next round, so counts kept from this one would be wrong.
    site.emplace(db, "site", home.path());
  }
}

TEST_F(ProjectRegistryTest, PathsOnRecordOnFullDisk) {
  home.write("A.jpg", "");
  say(R"({"kind": "item", "key": "a", "path": "A.jpg"})");
  // Forbids the database to grow by a single page, as on a full disk. The question must be
  // answered nevertheless, and in the spelling in which it was asked: "a.jpg", not the "A.jpg" on
  // record.
  db.execute(fmt::format("PRAGMA max_page_count = {}", db.value<std::int64_t>("PRAGMA page_count")));
  EXPECT_EQ(site->paths_on_record(std::array<std::string, 1>{"a.jpg"}, {.ignore_case = true}), std::vector{"a.jpg"s});
}

TEST_F(ProjectRegistryTest, ReconcileMissingPartialFiles) {
  home.write("there.part", "");
  // A link to nothing. Its name still exists in the folder, so the partial file must not be taken
  // for missing.
  std::filesystem::create_symlink("nowhere", home.path() / "link.part");
  const std::string gone = R"({"kind": "item", "key": "g", "url": "u", "relative_path": "gone"})";
  say(gone + R"(, {"kind": "item", "key": "t", "url": "u", "relative_path": "there"},
               {"kind": "item", "key": "l", "url": "u", "relative_path": "link"})");
  db.execute("UPDATE item SET resume = '{}'");
  // The three active files go back to pending. Just "gone.part" isn't there, so that one file
  // loses its partial path and what was kept for resuming.
  const auto [stranded, forgotten] = site->reconcile();
  EXPECT_EQ(stranded, 3);
  EXPECT_EQ(forgotten, 1);
  EXPECT_EQ(column("state, part_path, resume"),
            "'pending' None None\n'pending' 'there.part' '{}'\n'pending' 'link.part' '{}'\n");
}

/// The core was killed while the person renamed "a" to "b.jpg".
TEST_F(ProjectRegistryTest, ReconcileInterruptedRename) {
  struct Case {
    std::vector<std::string> there;
    std::string path;
  };
  // The new name is taken over in one case: "b.jpg" is there and "a" is not, so the move had
  // happened. With both or neither the row keeps "a", as nothing proves that "b.jpg" is the same
  // file.
  for (const auto& [there, path] : {Case{{"a"}, "a"}, {{"a", "b.jpg"}, "a"}, {{"b.jpg"}, "b.jpg"}, {{}, "a"}}) {
    db.execute("DELETE FROM item");
    say(R"({"kind": "item", "key": "k", "url": "u", "path": "a"})");
    // Notes the intended name without moving anything, which is the state a kill leaves behind.
    site->files().note_rename("k", "b.jpg");
    // Clears away what the case before has left, since these names decide the result.
    for (const std::string& name : {"a", "b.jpg"}) {
      std::filesystem::remove(home.path() / name);
    }
    for (const std::string& name : there) {
      home.write(name, "");
    }
    site->reconcile();
    EXPECT_EQ(column("path, part_path, category"),
              fmt::format("'{}' None '{}'\n", path, path == "a" ? "other" : "picture"));
  }
}

TEST_F(ProjectRegistryTest, MetadataLimits) {
  std::string many;
  for (int i = 0; i < 70; ++i) {
    many += fmt::format(R"({}"{}": {})", i == 0 ? "" : ", ", i, i);
  }
  // The result reads "stored dropped". Of 70 fields 64 are kept and 6 dropped, and a field that is
  // too long goes without taking the short one along. With 8181 letters the text {"a": "..."} has
  // 8190 characters and fits; "b" has one letter more and doesn't.
  const std::pair<std::string, std::string> cases[] = {
      {"{" + many + "}", "64 6"},
      {fmt::format(R"({{"long": "{}", "short": 1}})", std::string(10'000, 'x')), "1 1"},
      {fmt::format(R"({{"a": "{}"}})", std::string(8190 - 9, 'x')), "1 0"},
      {fmt::format(R"({{"b": "{}", "c": "{}"}})", std::string(8190 - 8, 'x'), std::string(9000, 'x')), "1 0"},
      {"[1]", "1 0"},
  };  // of the last two, nothing can be stored, so the fields before them stay
  say(R"({"kind": "item", "key": "k", "url": "u"})");
  for (const auto& [meta, kept] : cases) {
    store_meta(db, "k", read_json(meta));
    const JsonObject stored = meta_of(db, "site", "k").value();
    EXPECT_EQ(fmt::format("{} {}", stored["fields"].as<JsonObject>().size(), repr(stored["dropped"])), kept);
  }
}

}  // namespace
