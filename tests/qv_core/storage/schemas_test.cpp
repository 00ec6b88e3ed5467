/*
 * Brings old core and project databases up to the current schema and compares their rows with
 * literals. A fixture stops the migrations at a chosen version and inserts data in the form of
 * that time; opening the database the normal way then runs the remaining steps over it. Inserting
 * at two versions of one file shows what the steps between them did. The rows are chosen so that a
 * wrong order, a clash of ids or a lost NULL would change the expected text.
 */
#include <fmt/core.h>
#include <gtest/gtest.h>

#include "qv_core/isotime.hpp"
#include "qv_core/storage/connection.hpp"
#include "qv_core/storage/core_db.hpp"
#include "qv_core/storage/project_db.hpp"
#include "tests/qv_core/storage/storage.hpp"
#include "tests/temporary_folder.hpp"

namespace {

using namespace qv_core::storage;
using Statements = std::initializer_list<std::string_view>;

struct Schema : testing::Test {
  TemporaryFolder folder;

  /// Creates the file as a release with `version` steps would have left it, with that release's data.
  void core_at(std::size_t version, Statements data) const {
    // Applies only the steps that the file still lacks, so calls for one file must come with
    // rising versions. The database is closed on return, before the next open.
    Database db = open_database(folder.path() / CORE_DB_NAME, core_db::MIGRATIONS.first(version));
    apply_statements(db, data);
  }
  void project_at(std::size_t version, Statements data) const {
    Database db = open_database(folder.path() / PROJECT_DB_NAME, project_db::MIGRATIONS.first(version));
    apply_statements(db, data);
  }
};

TEST_F(Schema, NewCoreDatabase) {
  const std::string before = qv_core::iso_now();
  open_core_db(folder.path() / "new");
  // The second open must add nothing: each table still has the rows of the first.
  Database db = open_core_db(folder.path() / "new");

  EXPECT_EQ(current_version(db), 19);
  EXPECT_EQ(table(db, "SELECT * FROM agent_state"), "1 0 None None None\n");
  // A time such as 2024-12-31T23:59:59+00:00 has 25 characters. With that fixed form, comparing
  // times as text also orders them.
  EXPECT_EQ(table(db, "SELECT id, length(installed_at), files_downloaded, bytes_downloaded FROM lifetime"),
            "1 25 0 0\n");
  EXPECT_TRUE(db.value<bool>("SELECT installed_at BETWEEN ? AND ? FROM lifetime", before, qv_core::iso_now()));
  EXPECT_EQ(table(db, "SELECT COUNT(*), COUNT(DISTINCT added), SUM(url LIKE 'https://%/') FROM bookmark"), "15 1 14\n");
  // Positions count from 0 among the children of row 1, so row 2 has 0 and row 15 has 13.
  EXPECT_EQ(table(db, "SELECT id, parent, role, title, position FROM bookmark WHERE id IN (1, 2, 15)"),
            "1 None 'shortcuts' '' 0\n"
            "2 1 None 'Google Images' 0\n"
            "15 1 None 'Vimeo' 13\n");
}

TEST_F(Schema, OldCoreDatabase) {
  core_at(1, {"INSERT INTO project VALUES ('b', 'B', '/b', NULL, NULL, '2025-02-01T00:00:00+00:00'), "
              "('a', 'A', '/a', NULL, NULL, '2024-12-31T23:59:59+00:00')"});
  core_at(16, {"INSERT INTO agent_activity (at, client, tool, outcome, line_key) VALUES "
               "('3', 'first', 't', 'ok', 'k'), ('1', 'second', 't', 'ok', 'k'), ('2', '', 't', 'ok', 'k')"});
  Database db = open_core_db(folder.path());
  // The earliest creation time of a project stands in for the unknown time of installation, here
  // that of project a, which was inserted second.
  EXPECT_EQ(table(db, "SELECT * FROM lifetime"), "1 '2024-12-31T23:59:59+00:00' 0 0\n");
  // The last inserted row that names a client wins, not the one with the greatest time: that would
  // be the first client at 3. The row with the empty name is passed over.
  EXPECT_EQ(table(db, "SELECT last_client, last_call_at FROM agent_state"), "'second' '1'\n");
  EXPECT_EQ(table(db, "SELECT id, seen FROM project ORDER BY id"), "'a' 1\n'b' 1\n");
}

TEST_F(Schema, RenamedPluginIds) {
  // Some rows exist under both the old and the new id, where a plain rename would break a unique
  // key. The row with the new id wins, and an old row moves only if its place is free: setting a
  // moves, while b keeps its new value. An owner without the plugin prefix is left alone.
  core_at(13, {R"(INSERT INTO project (id, name, destination, plugin_id, created_at)
                  VALUES ('p', '', '', 'yt-dlp', ''))",
               R"(INSERT INTO project_settings
                  VALUES ('p', 'yt-dlp', 'old'), ('p', 'video-downloader', 'new'), ('p', 'gallery-dl', 'only'))",
               R"(INSERT INTO project_section_settings VALUES ('p', 'yt-dlp', 'a', 'old'),
                  ('p', 'yt-dlp', 'b', 'old'), ('p', 'video-downloader', 'b', 'new'))",
               "INSERT INTO remembered_answer (plugin_id, section_id) VALUES ('gallery-dl', 'a')",
               "INSERT INTO domain_choice (host, plugin_id) VALUES ('h', 'yt-dlp')",
               "INSERT INTO run (id, project_id, plugin_id, trigger, started_at) VALUES ('r', 'p', 'yt-dlp', '', '')",
               "INSERT INTO deleted_project VALUES ('d', '', '', 'yt-dlp', '', '', NULL, 0, '', NULL, NULL, NULL)",
               "INSERT INTO plugin VALUES ('yt-dlp', '1', NULL, ''), ('video-downloader', '2', NULL, '')",
               R"(INSERT INTO setting VALUES ('plugin:yt-dlp', 'a', 'old'), ('plugin:yt-dlp', 'b', 'old'),
                  ('plugin:video-downloader', 'b', 'new'), ('yt-dlp', 'a', 'other'))"});
  Database db = open_core_db(folder.path());
  constexpr std::pair<std::string_view, std::string_view> CASES[] = {
      {"plugin_id FROM project", "'video-downloader'\n"},
      {"plugin_id, settings FROM project_settings", "'gallery-downloader' 'only'\n'video-downloader' 'new'\n"},
      {"settings, plugin_id FROM project_section_settings", "'new' 'video-downloader'\n'old' 'video-downloader'\n"},
      {"plugin_id FROM remembered_answer", "'gallery-downloader'\n"},
      {"plugin_id FROM domain_choice", "'video-downloader'\n"},
      {"plugin_id FROM run", "'video-downloader'\n"},
      {"plugin_id FROM deleted_project", "'video-downloader'\n"},
      {"id, version FROM plugin", "'video-downloader' '2'\n"},
      {"value, owner FROM setting",
       "'new' 'plugin:video-downloader'\n'old' 'plugin:video-downloader'\n'other' 'yt-dlp'\n"},
  };
  for (const auto& [what, rows] : CASES) {
    EXPECT_EQ(table(db, fmt::format("SELECT {} ORDER BY 1", what)), rows) << what;
  }

  // Each number stands for a table that still has rows. Deleting the project must take its
  // settings and runs along after the migration too, while the deleted project's record remains,
  // hence only 4.
  db.execute("DELETE FROM project");
  EXPECT_EQ(table(db,
                  "SELECT 1 FROM project_settings UNION SELECT 2 FROM project_section_settings UNION "
                  "SELECT 3 FROM run UNION SELECT 4 FROM deleted_project"),
            "4\n");
}

TEST_F(Schema, OldProjectDatabase) {
  // Numbers follow the creation time: w, then z and the second row, which share time 2 and keep
  // their order of insertion, then x. Finished items also get a landing number by their update
  // time, so x at 4 comes before z at 9.
  project_at(1, {"INSERT INTO item_group VALUES ('g', NULL, 'G', 'gallery-dl')",
                 R"(INSERT INTO item (key, plugin_id, referer, cookies, validator, resume_impossible, state, created_at,
                                      updated_at) VALUES
                      ('z',        'gallery-dl', 'http://a/é😀', 'k=1', '"v"', 0, 'done',    '2', '9'),
                      ('yt-dlp:y', 'yt-dlp',     '',             NULL,  NULL,  1, 'pending', '2', '2'),
                      ('x',        'other',      NULL,           NULL,  NULL,  0, 'done',    '3', '4'),
                      ('w',        'other',      NULL,           'k=2', NULL,  0, 'failed',  '1', '1'))"});
  Database db = open_project_db(folder.path());
  EXPECT_EQ(current_version(db), 15);
  // The key keeps its old prefix although the plugin id beside it changes.
  EXPECT_EQ(table(db, "SELECT seq, landed_seq, key, plugin_id FROM item ORDER BY seq"),
            "1 None 'w' 'other'\n"
            "2 2 'z' 'gallery-downloader'\n"
            "3 None 'yt-dlp:y' 'video-downloader'\n"
            "4 1 'x' 'other'\n");
  EXPECT_EQ(table(db, "SELECT plugin_id FROM item_group"), "'gallery-downloader'\n");

  // An empty referer is left out but still yields an empty set of headers, while NULL in both
  // columns yields no transport at all. Resume data exists if there is a validator or resuming is
  // impossible. Characters beyond ASCII are escaped, the emoji as a surrogate pair.
  constexpr std::array<std::string_view, 3> PAYLOADS[] = {
      {"z", R"({"headers": {"referer": "http://a/\u00e9\ud83d\ude00", "cookie": "k=1"}})",
       R"({"validator": "\"v\"", "impossible": false})"},
      {"yt-dlp:y", R"({"headers": {}})", R"({"validator": null, "impossible": true})"},
      {"x", "NULL", "NULL"},
      {"w", R"({"headers": {"cookie": "k=2"}})", "NULL"},
  };
  for (const auto& [key, transport, resume] : PAYLOADS) {
    // Turns NULL into text, since a plain string is read here.
    EXPECT_EQ(db.value<std::string>("SELECT ifnull(transport, 'NULL') FROM item WHERE key = ?", key), transport);
    EXPECT_EQ(db.value<std::string>("SELECT ifnull(resume, 'NULL') FROM item WHERE key = ?", key), resume);
  }
}

TEST_F(Schema, RepairedCategories) {
  // Only the kind called other is reconsidered, by the extension in any case: b has an unknown
  // one, c keeps picture in spite of its name, and e keeps its NULL.
  project_at(9, {R"(INSERT INTO item (key, kind, path, plugin_id, created_at, updated_at) VALUES
                      ('a', 'other',   'x/take #2?.MP4', '', '', ''),
                      ('b', 'other',   'notes.xyz',      '', '', ''),
                      ('c', 'picture', 'moving.mp4',     '', '', ''),
                      ('d', 'other',   NULL,             '', '', ''),
                      ('e', NULL,      'old.mp4',        '', '', ''))"});
  // By now a is a video by its first path, so the new name no longer changes it. Item d had no
  // path to judge by and is still other, so a later step makes it a pdf.
  project_at(13, {"UPDATE item SET path = 'renamed.pdf' WHERE key IN ('a', 'd')"});
  Database db = open_project_db(folder.path());
  EXPECT_EQ(table(db, "SELECT category FROM item ORDER BY key"), "'video'\n'other'\n'picture'\n'pdf'\nNone\n");
}

}  // namespace
