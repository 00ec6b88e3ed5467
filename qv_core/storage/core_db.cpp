// The steps are history: a change to the schema is a new step at the end, never an edit. Times are ISO 8601 texts in
// UTC, flags are 0 or 1, and lists and objects are JSON texts.

#include "qv_core/storage/core_db.hpp"

#include <fmt/core.h>

#include <utility>

#include "qv_core/isotime.hpp"
#include "qv_core/storage/connection.hpp"

namespace qv_core::storage {
namespace {

void v1(Database& db) {
  db.execute(R"(CREATE TABLE project (
      id          TEXT PRIMARY KEY,  -- also the name of the project's folder
      name        TEXT NOT NULL,
      destination TEXT NOT NULL,
      plugin_id   TEXT,
      schedule    TEXT,
      created_at  TEXT NOT NULL))");
  db.execute(R"(CREATE TABLE project_source (
      project_id TEXT NOT NULL REFERENCES project(id) ON DELETE CASCADE,
      position   INTEGER NOT NULL,
      value      TEXT NOT NULL,
      PRIMARY KEY (project_id, position)))");
  db.execute("CREATE INDEX project_source_value ON project_source(value)");
  db.execute(R"(CREATE TABLE project_settings (
      project_id TEXT NOT NULL REFERENCES project(id) ON DELETE CASCADE,
      plugin_id  TEXT NOT NULL,
      settings   TEXT NOT NULL DEFAULT '{}',
      PRIMARY KEY (project_id, plugin_id)))");
  db.execute(R"(CREATE TABLE plugin (
      id           TEXT PRIMARY KEY,
      version      TEXT NOT NULL,
      source       TEXT,
      installed_at TEXT NOT NULL))");
  // A project's latest lines also tell the next start whether to finish the project's deletion: see run/deletions.hpp.
  db.execute(R"(CREATE TABLE core_journal (
      id         INTEGER PRIMARY KEY AUTOINCREMENT,
      at         TEXT NOT NULL,
      project_id TEXT REFERENCES project(id) ON DELETE CASCADE,
      key        TEXT NOT NULL,
      params     TEXT NOT NULL DEFAULT '{}'))");
  db.execute("CREATE INDEX core_journal_at ON core_journal(at)");
}

void v2(Database& db) {
  db.execute(R"(CREATE TABLE run (
      id          TEXT PRIMARY KEY,
      project_id  TEXT NOT NULL REFERENCES project(id) ON DELETE CASCADE,
      plugin_id   TEXT,
      trigger     TEXT NOT NULL,  -- manual, schedule or api
      resumed     INTEGER NOT NULL DEFAULT 0,
      started_at  TEXT NOT NULL,
      finished_at TEXT,
      result      TEXT,  -- completed, failed, stopped or crashed; NULL while it runs
      error_key   TEXT,
      params      TEXT NOT NULL DEFAULT '{}'))");
  db.execute("CREATE INDEX run_project ON run(project_id, started_at)");
}

// The rows of two owners aren't settings. Their keys are the ids of projects: `run-counts` holds what a project's last
// run has counted (run/history.cpp), and `mounts` where the disk of its files is mounted (destination_disk.cpp).
void v3(Database& db) {
  db.execute(R"(CREATE TABLE setting (
      owner TEXT NOT NULL,
      key   TEXT NOT NULL,
      value TEXT NOT NULL,
      PRIMARY KEY (owner, key)))");
}

void v4(Database& db) { db.execute("ALTER TABLE run ADD COLUMN resumable INTEGER"); }

void v5(Database& db) { db.execute("ALTER TABLE project ADD COLUMN destination_created INTEGER"); }

void v6(Database& db) {
  db.execute(R"(CREATE TABLE deleted_project (
      id            TEXT PRIMARY KEY,
      name          TEXT NOT NULL,
      destination   TEXT NOT NULL,
      plugin_id     TEXT,
      sources       TEXT NOT NULL,
      settings      TEXT NOT NULL,
      schedule      TEXT,
      files_removed INTEGER NOT NULL,
      deleted_at    TEXT NOT NULL))");
  db.execute("CREATE INDEX deleted_project_at ON deleted_project(deleted_at)");
}

void v7(Database& db) {
  apply_statements(db, {"ALTER TABLE project ADD COLUMN files_count INTEGER",  //
                        "ALTER TABLE project ADD COLUMN files_size INTEGER"});
}

void v8(Database& db) {
  db.execute(R"(CREATE TABLE project_tag (
      project_id TEXT NOT NULL REFERENCES project(id) ON DELETE CASCADE,
      tag        TEXT NOT NULL,
      PRIMARY KEY (project_id, tag)))");
  db.execute("ALTER TABLE deleted_project ADD COLUMN tags TEXT");
}

void v9(Database& db) {
  db.execute(R"(CREATE TABLE project_section_settings (
      project_id TEXT NOT NULL REFERENCES project(id) ON DELETE CASCADE,
      plugin_id  TEXT NOT NULL,
      section_id TEXT NOT NULL,
      settings   TEXT NOT NULL DEFAULT '{}',
      PRIMARY KEY (project_id, plugin_id, section_id)))");
  db.execute("ALTER TABLE deleted_project ADD COLUMN section_settings TEXT");
}

// `secrets` lists which of the answers are secret, and in an array among them which aren't. To find that out again, the
// core would have to start a worker in the middle of creating a project. It is the JSON null until the form is known.
void v10(Database& db) {
  db.execute(R"(CREATE TABLE remembered_answer (
      plugin_id  TEXT NOT NULL,
      section_id TEXT NOT NULL,
      settings   TEXT NOT NULL DEFAULT '{}',
      secrets    TEXT NOT NULL DEFAULT '[]',
      PRIMARY KEY (plugin_id, section_id)))");
}

void v11(Database& db) {
  apply_statements(db, {"ALTER TABLE project ADD COLUMN description TEXT",
                        "ALTER TABLE deleted_project ADD COLUMN description TEXT"});
}

void v12(Database& db) {
  db.execute(R"(CREATE TABLE domain_choice (
      host             TEXT PRIMARY KEY,
      plugin_id        TEXT NOT NULL,
      settings         TEXT NOT NULL DEFAULT '{}',
      section_settings TEXT NOT NULL DEFAULT '{}'))");
}

// For an installation that already has projects, `installed_at` is when the oldest of them was created.
void v13(Database& db) {
  db.execute(R"(CREATE TABLE lifetime (
      id               INTEGER PRIMARY KEY CHECK (id = 1),
      installed_at     TEXT NOT NULL,
      files_downloaded INTEGER NOT NULL DEFAULT 0,
      bytes_downloaded INTEGER NOT NULL DEFAULT 0))");
  db.execute("INSERT INTO lifetime (id, installed_at) SELECT 1, COALESCE(NULLIF(MIN(created_at), ''), ?) FROM project",
             iso_now());
}

void v14(Database& db) {
  // If there are rows under both ids, the one under the new id is what the person chose last, and it stays.
  const auto move_rows = [&](std::string_view table, std::string_view column, std::string_view from,
                             std::string_view to) {
    db.execute(fmt::format("UPDATE OR IGNORE {0} SET {1} = ? WHERE {1} = ?", table, column), to, from);
    db.execute(fmt::format("DELETE FROM {} WHERE {} = ?", table, column), from);
  };
  for (const auto& [from, to] : {std::pair("yt-dlp", "video-downloader"), {"gallery-dl", "gallery-downloader"}}) {
    for (const char* table : {"project", "project_settings", "project_section_settings", "remembered_answer",
                              "domain_choice", "run", "deleted_project"}) {
      move_rows(table, "plugin_id", from, to);
    }
    move_rows("plugin", "id", from, to);
    move_rows("setting", "owner", fmt::format("plugin:{}", from), fmt::format("plugin:{}", to));
  }
}

void v15(Database& db) {
  db.execute(R"(CREATE TABLE remembered_setting (
      plugin_id TEXT PRIMARY KEY,
      settings  TEXT NOT NULL DEFAULT '{}'))");
}

// AUTOINCREMENT never gives a `seq` twice, so an interface that asks for the rows after the last one it saw only gets
// newer ones.
void v16(Database& db) {
  db.execute(R"(CREATE TABLE agent_activity (
      seq         INTEGER PRIMARY KEY AUTOINCREMENT,
      at          TEXT NOT NULL,
      client      TEXT NOT NULL DEFAULT '',
      plugin      TEXT,  -- NULL for the core's own tools
      tool        TEXT NOT NULL,
      outcome     TEXT NOT NULL,  -- ok, error, crash, timeout or stopped
      code        TEXT,
      line_key    TEXT NOT NULL,
      line_params TEXT NOT NULL DEFAULT '{}',
      site        TEXT,
      off_site    INTEGER NOT NULL DEFAULT 0,
      page        TEXT,
      ask         TEXT))");
  db.execute(R"(CREATE TABLE agent_state (
      id           INTEGER PRIMARY KEY CHECK (id = 1),
      stopped      INTEGER NOT NULL DEFAULT 0,
      connected_at TEXT))");
  db.execute("INSERT INTO agent_state (id) VALUES (1)");
}

void v17(Database& db) {
  apply_statements(db, {"ALTER TABLE agent_state ADD COLUMN last_client TEXT",
                        "ALTER TABLE agent_state ADD COLUMN last_call_at TEXT"});
  db.execute(R"(UPDATE agent_state
      SET (last_client, last_call_at) =
          (SELECT client, at FROM agent_activity WHERE client != '' ORDER BY seq DESC LIMIT 1)
      WHERE id = 1)");
}

constexpr std::pair<std::string_view, std::string_view> V18_SHORTCUTS[] = {
    {"Google Images", "https://images.google.com/"},
    {"YouTube", "https://www.youtube.com/"},
    {"YouTube Music", "https://music.youtube.com/"},
    {"Instagram", "https://www.instagram.com/"},
    {"Pinterest", "https://www.pinterest.com/"},
    {"Reddit", "https://www.reddit.com/"},
    {"X", "https://x.com/"},
    {"Flickr", "https://www.flickr.com/"},
    {"DeviantArt", "https://www.deviantart.com/"},
    {"TikTok", "https://www.tiktok.com/"},
    {"Imgur", "https://imgur.com/"},
    {"Unsplash", "https://unsplash.com/"},
    {"Pexels", "https://www.pexels.com/"},
    {"Vimeo", "https://vimeo.com/"},
};

void v18(Database& db) {
  db.execute(R"(CREATE TABLE bookmark (
      id       INTEGER PRIMARY KEY,
      parent   INTEGER REFERENCES bookmark(id) ON DELETE CASCADE,
      role     TEXT UNIQUE,  -- of a root folder
      title    TEXT NOT NULL DEFAULT '',
      url      TEXT,  -- NULL for a folder
      position INTEGER NOT NULL DEFAULT 0,
      added    TEXT NOT NULL,
      CHECK ((parent IS NULL) = (role IS NOT NULL))))");
  db.execute("CREATE INDEX bookmark_by_parent ON bookmark(parent, position)");
  db.execute(R"(CREATE TABLE bookmark_icon (
      site    TEXT PRIMARY KEY,
      type    TEXT NOT NULL,
      data    BLOB NOT NULL,
      fetched TEXT NOT NULL))");
  // The tree of bookmarks reads `fetched` of every site. In the table, that column lies behind the picture's bytes; the
  // index spares reading them. A database that was made without this index works too, only more slowly.
  db.execute("CREATE INDEX bookmark_icon_fetched ON bookmark_icon(site, fetched)");

  const std::string added = iso_now<std::chrono::microseconds>();
  db.execute("INSERT INTO bookmark (role, added) VALUES ('shortcuts', ?)", added);
  const std::int64_t root = db.last_row_id();
  for (int position = 0; const auto& [title, url] : V18_SHORTCUTS) {
    db.execute("INSERT INTO bookmark (parent, title, url, position, added) VALUES (?, ?, ?, ?, ?)", root, title, url,
               position++, added);
  }
}

// Projects that already exist count as seen.
void v19(Database& db) { db.execute("ALTER TABLE project ADD COLUMN seen INTEGER NOT NULL DEFAULT 1"); }

constexpr Migration STEPS[] = {
    {1, "core schema: projects, sources, settings, plugins, journal", v1},
    {2, "run history", v2},
    {3, "global settings", v3},
    {4, "what a run left to continue from", v4},
    {5, "whether the destination folder was created by the project", v5},
    {6, "the trash: what a deleted project can be recreated from", v6},
    {7, "how many files a project holds and how big they are", v7},
    {8, "tags a person put on a project, and the trash carrying them", v8},
    {9, "answers to what a plugin asked about this project's address", v9},
    {10, "the last answers given, to start the next project from", v10},
    {11, "text a person keeps with the project, and the plugin's first draft of it", v11},
    {12, "what was last chosen for a site, replayed by one press in the wizard", v12},
    {13, "what this installation has downloaded in total, added up as runs end", v13},
    {14, "two plugins took ids of their own, and every row naming them follows", v14},
    {15, "the last choices among a plugin's own settings, to start the next project from", v15},
    {16, "what an AI agent did, and whether the person stopped it", v16},
    {17, "which AI app called last, and when", v17},
    {18, "the browser's bookmarks, and the shortcuts its empty tab starts with", v18},
    {19, "whether the person has opened a project yet", v19},
};

}  // namespace

constexpr std::span<const Migration> core_db::MIGRATIONS = STEPS;

Database open_core_db(const std::filesystem::path& install_dir) {
  return open_database(install_dir / CORE_DB_NAME, core_db::MIGRATIONS);
}

}  // namespace qv_core::storage
