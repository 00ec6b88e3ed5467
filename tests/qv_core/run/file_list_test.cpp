/*
 * Checks how the files of a project are searched, filtered, sorted, paged and marked, against a
 * real database in a temporary folder. Rows are written by SQL, so that a test can choose values
 * that a run would hardly produce, and are read back through the listing as a string of keys. The
 * listing needs counts from a registry, while marking, renaming and discarding work on the rows
 * directly. Rows of a second plug-in lie in the same table and show which operations stop at the
 * plug-in's own files.
 */
#include "qv_core/run/file_list.hpp"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include "qv_core/run/registry.hpp"
#include "qv_sdk/text/trim.hpp"
#include "tests/qv_core/storage/storage.hpp"
#include "tests/temporary_folder.hpp"

namespace {

using namespace qv_core;
using namespace qv_core::run;
using namespace qv_sdk::text;

class FileListTest : public testing::Test {
 protected:
  // The key is bound, but columns and values become part of the SQL text, so texts in them bring
  // their own quotes. MAX over an empty table still gives one row, with NULL, hence COALESCE: the
  // first file gets seq 1.
  void add(const std::string& key, const std::string& columns, const std::string& values) {
    db.execute(fmt::format("INSERT INTO item (key, seq, plugin_id, state, created_at, updated_at, {}) SELECT ?, "
                           "COALESCE(MAX(seq), 0) + 1, 'site', 'done', '2026', '2026', {} FROM item",
                           columns, values),
               key);
  }

  // Takes the counts from a new registry at each call, since the tests change rows behind a
  // registry's back.
  Listing listing(const Selection& selection, const Page& page) {
    return files.listing(selection, page, ProjectRegistry(db, "site").counts());
  }

  std::string keys(const Selection& selection, const Page& page = {}) {
    std::string keys;
    for (const Json& item : listing(selection, page).items) {
      keys += to_text(item["key"]) + ' ';
    }
    return keys;
  }

  const TemporaryFolder home;
  // Declared after the folder and before its user: members are destroyed in reverse, so the
  // database closes before the folder goes.
  storage::Database db = storage::open_project_db(home.path());
  FileList files{db, "site"};
};

TEST_F(FileListTest, SearchAndFilters) {
  add("photo", "path, category", "'2021/Фото_1.JPG', 'picture'");
  add("cat", "path, category, favorite", "'cat-2021.png', 'picture', 1");
  add("film", "path, category, seen_at", "'100%\\film.mp4', 'video', '2026'");
  add("https://site.example/Hinted", "path, category", "'', 'other'");
  add("failed", "name_hint, category", "'cat.jpg', 'picture'");
  db.execute("UPDATE item SET state = 'failed' WHERE key = 'failed'");
  // Its path would match "cat", so a search that forgot the plug-in would show it.
  add("another plug-in's", "path", "'cat.jpg'");
  db.execute("UPDATE item SET plugin_id = 'other' WHERE key LIKE 'another%'");

  std::string many_words;  // more than SQLite takes
  for (int i = 0; i < 1500; ++i) {
    many_words += "a ";
  }
  // Words are split at white space and must all occur: " 2021 \t CAT" finds cat-2021.png but not
  // the photo, which has just 2021. Case is ignored beyond ASCII too, as "фото" shows. "_" and "%"
  // stand for themselves: as a wildcard, "t_2" would match "cat-2021". A file with neither path
  // nor hint is found by its key. An empty state matches nothing, whereas a category list without
  // names, " , ", filters nothing.
  const std::pair<Selection, std::string> cases[] = {
      {{}, "photo cat film https://site.example/Hinted "},
      {{.search = "фото"}, "photo "},
      {{.search = " 2021 \t CAT"}, "cat "},
      {{.search = "2021"}, "photo cat "},
      {{.search = "о_1"}, "photo "},
      {{.search = "t_2"}, ""},
      {{.search = "0%\\"}, "film "},
      {{.search = std::string(60'000, 'a')}, ""},
      {{.search = many_words}, ""},
      {{.search = "hinted"}, "https://site.example/Hinted "},
      {{.state = "failed", .search = "cat"}, "failed "},
      {{.state = ""}, ""},
      {{.unseen = true, .category = " video , picture"}, "photo cat "},
      {{.favorite = true}, "cat "},
      {{.category = " , "}, "photo cat film https://site.example/Hinted "},
      {{.category = "Picture"}, ""},
  };
  for (const auto& [selection, found] : cases) {
    EXPECT_EQ(keys(selection), found) << selection.search.value_or("").substr(0, 20) << selection.category.value_or("");
  }
}

TEST_F(FileListTest, ActiveFilesArePendingWithoutRun) {
  for (const char* state : {"pending", "active", "done"}) {
    add(state, "path", "'a'");
    db.execute("UPDATE item SET state = ?1 WHERE key = ?1", state);
  }
  EXPECT_EQ(keys({.state = "pending"}) + keys({.state = "active"}), "pending active ");
  // Without a run nothing can be active, so a row left in that state is listed as pending, and
  // asking for active files finds none.
  EXPECT_EQ(keys({.state = "pending", .is_running = false}), "pending active ");
  EXPECT_EQ(keys({.state = "active", .is_running = false}), "");
  EXPECT_EQ(listing({.state = "pending", .is_running = false}, {}).items[1]["state"], Json("pending"));
}

TEST_F(FileListTest, OrderOfListingAndLocate) {
  // The first two characters of each path become the key: "b/", "ap", "c/", "B.", "z/".
  const char* const values[] = {
      "'b/Apple.jpg', NULL, 1, 1, NULL, '2020'", "'apple.jpg', 5, NULL, 1, 3, NULL", "'c/a.jpg', 5, 2, 2, 3, '2019'",
      "'B.jpg', 7, 1, 4, NULL, '2020'",          "'z/', 0, 1, 1, 1, NULL",
  };
  for (const char* const row : values) {
    add(std::string(row).substr(1, 2), "path, size, width, height, duration, published_at", row);
  }
  // Names compare by the part after the last slash, without case: "" (z/), a.jpg, Apple.jpg,
  // apple.jpg, B.jpg. Resolution is the product, so 2 x 2 and 1 x 4 tie. Ties follow arrival, and
  // descending turns them round as well, but files without a value stay last both ways: by size,
  // "b/" ends both lists. The unknown order "colour" falls back to arrival.
  const std::pair<std::string, std::pair<std::string, std::string>> cases[] = {
      {"arrival", {"b/ ap c/ B. z/ ", "z/ B. c/ ap b/ "}},   {"colour", {"b/ ap c/ B. z/ ", "z/ B. c/ ap b/ "}},
      {"name", {"z/ c/ b/ ap B. ", "B. ap b/ c/ z/ "}},      {"size", {"z/ ap c/ B. b/ ", "B. c/ ap z/ b/ "}},
      {"created", {"b/ ap c/ B. z/ ", "z/ B. c/ ap b/ "}},   {"state", {"b/ ap c/ B. z/ ", "z/ B. c/ ap b/ "}},
      {"published", {"c/ b/ B. ap z/ ", "B. b/ c/ z/ ap "}}, {"resolution", {"b/ z/ c/ B. ap ", "B. c/ z/ b/ ap "}},
      {"duration", {"z/ ap c/ b/ B. ", "c/ ap z/ B. b/ "}},
  };
  for (const auto& [order, lists] : cases) {
    for (const bool descending : {false, true}) {
      const Selection selection{.order = order, .descending = descending};
      std::string all;
      for (std::int64_t place = 0; place < 5; ++place) {
        // Pages of one file give each place singly, so locate can be held against the listing at
        // the same offset.
        const std::string key = keys(selection, {.offset = place, .limit = 1});
        EXPECT_EQ(files.locate(trim_end(key, " "), selection), place) << order << descending << key;
        all += key;
      }
      EXPECT_EQ(all, descending ? lists.second : lists.first) << order;
    }
  }
  EXPECT_EQ(files.locate("ap", {.favorite = true}), std::nullopt);
}

TEST_F(FileListTest, PageLimitsAndSince) {
  for (const char* number : {"3", "1", "2"}) {
    add(number, "landed_seq", number);
  }
  // A negative offset becomes 0 and a limit of 0 becomes 1. With since, files come in the order in
  // which they landed, whatever the selection asks: 2 and 3, although descending.
  EXPECT_EQ(keys({}, {.offset = -5, .limit = 0}), "3 ");
  EXPECT_EQ(keys({.descending = true}, {.since = 1}), "2 3 ");
  EXPECT_EQ(keys({}, {.since = -1, .limit = 2}), "1 2 ");
  // Counts the whole plug-in, not the selection, which matches nothing here.
  EXPECT_EQ(listing({.favorite = true}, {}).latest_landed, 3);
  const Listing beyond = listing({}, {.offset = 9});
  EXPECT_EQ(beyond.matched, 3);
  EXPECT_EQ(beyond.offset, 9);
  EXPECT_TRUE(beyond.items.empty());
}

/// Files in a rare state are found by another index than those in the state that most are in.
TEST_F(FileListTest, ListingAndCountOfRareStates) {
  for (int i = 1; i <= 20; ++i) {
    add(std::to_string(i), "landed_seq", std::to_string(i));
  }
  db.execute("UPDATE item SET state = 'failed' WHERE key IN ('7', '19')");
  db.execute("UPDATE item SET state = 'discarded' WHERE key = '18'");
  // Numbers 18 and 19 have left the state "done", so of those landed after 15 the files 16, 17 and
  // 20 remain.
  for (const auto& [state, since, found] : {std::tuple("done", 15, "16 17 20 "),
                                            {"failed", 15, "19 "},
                                            {"failed", 0, "7 19 "},
                                            {"discarded", 0, "18 "},
                                            {"done", 20, ""}}) {
    EXPECT_EQ(keys({.state = state}, {.since = since}), found) << state << since;
  }
  EXPECT_EQ(keys({.state = "failed", .descending = true}), "19 7 ");
  EXPECT_EQ(keys({.descending = true}, {.offset = 1, .limit = 3}), "17 16 15 ");
  for (const auto& [state, matched] : {std::pair("done", 17), {"failed", 2}, {"discarded", 1}, {"unknown", 0}}) {
    EXPECT_EQ(listing({.state = state}, {.limit = 1}).matched, matched) << state;
  }
}

TEST_F(FileListTest, MarkEverythingKeepsTimeOfSeenFiles) {
  add("new", "seen_at", "NULL");
  add("seen", "seen_at, favorite", "'2026-02', 1");
  // Seen in 2025 but updated in 2026, so this file counts as unseen and gets a new time. The one
  // seen in '2026-02' keeps its own, which is why the second mark is 0. The result is 3 all the
  // same.
  add("fetched anew", "seen_at", "'2025'");
  const auto marks = [&] { return table(db, "SELECT seen_at > '2026-03', favorite FROM item ORDER BY seq"); };
  EXPECT_EQ(files.mark_everything({.seen = true}), 3);
  EXPECT_EQ(marks(), "1 0\n0 1\n1 0\n");
  EXPECT_EQ(files.mark_everything({.seen = false, .favorite = true}), 3);
  EXPECT_EQ(marks(), "None 1\nNone 1\nNone 1\n");
}

TEST_F(FileListTest, VersionAfterMarkRenameAndDiscard) {
  // 1202 keys, among them "b" 601 times and 600 that no file has. Each file found must be counted
  // once.
  std::vector<std::string> many = {"a", "b"};
  for (int i = 0; i < 1200; ++i) {
    many.push_back(i % 2 == 0 ? "b" : std::to_string(i));
  }
  add("a", "path, part_path, size", "'note.txt', 'x.part', 5");
  add("b", "path", "'b.jpg'");
  add("c", "path, favorite", "'c.jpg', 1");
  add("former a", "path", "'note.txt'");  // a plug-in that the project had before
  add("former b", "path", "'b.jpg'");
  db.execute("UPDATE item SET plugin_id = 'former' WHERE key LIKE 'former%'");
  const auto state = [&] {
    return table(db,
                 "SELECT key, seen_at > '2026', favorite, updated_at > '2026' FROM item WHERE plugin_id = 'site' "
                 "ORDER BY key");
  };
  EXPECT_EQ(files.mark(many, {.seen = true}), 2);
  EXPECT_EQ(files.mark_everything({.favorite = true}), 3);
  // Marks leave updated_at alone, whereas renaming and discarding below move it.
  EXPECT_EQ(state(), "'a' 1 1 0\n'b' 1 1 0\n'c' None 1 0\n");
  EXPECT_EQ(files.mark({{"a"}}, {.seen = false, .favorite = false}), 1);
  EXPECT_EQ(state(), "'a' None 0 0\n'b' 1 1 0\n'c' None 1 0\n");

  // The paths are also on record for the former plug-in. Its rows must follow, or they would name
  // files that are no longer there.
  files.rename("b", "new/b.mp4");
  EXPECT_EQ(files.discard({{"a", "unknown"}}).items, 1);
  EXPECT_EQ(
      table(db,
            "SELECT state, path, part_path, size, category, updated_at > '2026' FROM item WHERE plugin_id = 'site' "
            "ORDER BY key"),
      "'discarded' None None 5 None 1\n'done' 'new/b.mp4' None None 'video' 1\n'done' 'c.jpg' None None None 0\n");
  EXPECT_EQ(files.paths_of(many), std::vector<std::string>{"new/b.mp4"});
  EXPECT_EQ(table(db, "SELECT state, path FROM item WHERE plugin_id != 'site' ORDER BY key"),
            "'discarded' None\n'done' 'new/b.mp4'\n");
}

}  // namespace
