// The steps are history: a change to the schema is a new step at the end, never an edit. Every index is paid for by
// each of the thousands of rows that a crawl inserts, so there are few.

#include "qv_core/storage/project_db.hpp"

#include <fmt/core.h>

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "qv_core/storage/connection.hpp"
#include "qv_sdk/categories.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace qv_core::storage {
namespace {

using qv_sdk::FileCategory;
using qv_sdk::text::JsonObject;
using MaybeText = std::optional<std::string>;

/// Sets `column` of each item in `rows` to what `value_of` returns for its row, unless it holds that already. Reads all
/// rows before it writes the first, since a running query may or may not see changes.
void fill_column(Database& db, std::string_view column, Database::Rows rows, const auto& value_of) {
  std::vector<std::pair<MaybeText, std::string>> values;
  for (const Row& row : rows) {
    values.emplace_back(row.get<MaybeText>("key"), value_of(row));
  }
  const std::string update = fmt::format("UPDATE item SET {0} = ?1 WHERE key = ?2 AND {0} IS NOT ?1", column);
  for (const auto& [key, value] : values) {
    db.execute(update, value, key);
  }
}

std::string stored(JsonObject payload) { return write_json(std::move(payload), qv_sdk::text::SPACED_ASCII); }

// If the `plugin_id` of a group is empty, a file or another group has named it, but it hasn't been announced. While a
// person renames a file, its `part_path` is the new path.
void v1(Database& db) {
  db.execute(R"(CREATE TABLE item_group (
      id        TEXT PRIMARY KEY,
      parent_id TEXT REFERENCES item_group(id) ON DELETE CASCADE,
      name      TEXT NOT NULL,
      plugin_id TEXT NOT NULL))");
  db.execute(R"(CREATE TABLE item (
      key               TEXT PRIMARY KEY,
      plugin_id         TEXT NOT NULL,
      url               TEXT,
      referer           TEXT,
      cookies           TEXT,
      name_hint         TEXT,
      size_hint         INTEGER,
      mime_hint         TEXT,
      group_id          TEXT REFERENCES item_group(id) ON DELETE SET NULL,
      position          INTEGER,
      source_ref        TEXT,
      state             TEXT NOT NULL DEFAULT 'pending',
      path              TEXT,
      part_path         TEXT,
      validator         TEXT,
      resume_impossible INTEGER NOT NULL DEFAULT 0,
      size              INTEGER,
      created_at        TEXT NOT NULL,
      updated_at        TEXT NOT NULL))");
  apply_statements(
      db, {"CREATE INDEX item_state ON item(state)", "CREATE INDEX item_group_position ON item(group_id, position)",
           "CREATE INDEX item_path ON item(path)"});
  db.execute(R"(CREATE TABLE journal (
      id       INTEGER PRIMARY KEY AUTOINCREMENT,
      at       TEXT NOT NULL,
      category TEXT,
      key      TEXT NOT NULL,
      params   TEXT NOT NULL DEFAULT '{}'))");
  db.execute("CREATE INDEX journal_at ON journal(at)");
}

// The data is moved before its columns are dropped: a referer can't be found again once the crawl is over.
void v2(Database& db) {
  const auto transport = [](const Row& row) {
    JsonObject headers;
    for (const auto& [header, column] : {std::pair("referer", "referer"), {"cookie", "cookies"}}) {
      if (const auto value = row.get<MaybeText>(column); value && !value->empty()) {
        headers.set(header, *value);
      }
    }
    return stored({{"headers", std::move(headers)}});
  };
  db.execute("ALTER TABLE item ADD COLUMN transport TEXT");
  fill_column(db, "transport",
              db.query("SELECT key, referer, cookies FROM item WHERE referer IS NOT NULL OR cookies IS NOT NULL"),
              transport);
  apply_statements(db, {"ALTER TABLE item DROP COLUMN referer", "ALTER TABLE item DROP COLUMN cookies"});
}

// `resume` was for continuing partial files, and what this step stores is ignored by now. Today the column holds what
// run/registry.cpp notes of files that have landed, such as that a file is the person's own.
void v3(Database& db) {
  const auto resume = [](const Row& row) {
    return stored({{"validator", row.get<MaybeText>("validator")}, {"impossible", row.get<bool>("resume_impossible")}});
  };
  db.execute("ALTER TABLE item ADD COLUMN resume TEXT");
  fill_column(
      db, "resume",
      db.query(
          "SELECT key, validator, resume_impossible FROM item WHERE validator IS NOT NULL OR resume_impossible = 1"),
      resume);
  apply_statements(db, {"ALTER TABLE item DROP COLUMN validator", "ALTER TABLE item DROP COLUMN resume_impossible"});
}

// The rows of a plug-in that the project no longer uses stay, so every query for a state names the plug-in too.
void v4(Database& db) {
  apply_statements(db, {"CREATE INDEX item_plugin_state ON item(plugin_id, state)", "DROP INDEX item_state"});
}

// The rowid can't serve as the order of arrival: a VACUUM may change it while an interface holds its position in the
// list.
void v5(Database& db) {
  apply_statements(db, {"ALTER TABLE item ADD COLUMN seq INTEGER", "ALTER TABLE item ADD COLUMN seen_at TEXT",
                        "ALTER TABLE item ADD COLUMN favorite INTEGER NOT NULL DEFAULT 0"});
  db.execute(R"(UPDATE item SET seq = numbered.number
      FROM (SELECT key, ROW_NUMBER() OVER (ORDER BY created_at, rowid) AS number FROM item) AS numbered
      WHERE item.key = numbered.key)");
  db.execute("CREATE UNIQUE INDEX item_seq ON item(seq)");
}

// Both hold the `updated_at` of the file for which there is a thumbnail, or for which none could be made.
void v6(Database& db) {
  apply_statements(db,
                   {"ALTER TABLE item ADD COLUMN thumb_at TEXT", "ALTER TABLE item ADD COLUMN thumb_failed_at TEXT"});
}

// The last change to a landed file was its landing, so `updated_at` gives the order.
void v7(Database& db) {
  db.execute("ALTER TABLE item ADD COLUMN landed_seq INTEGER");
  db.execute(R"(UPDATE item SET landed_seq = numbered.number
      FROM (SELECT key, ROW_NUMBER() OVER (ORDER BY updated_at, rowid) AS number
            FROM item WHERE state = 'done') AS numbered
      WHERE item.key = numbered.key)");
  db.execute("CREATE UNIQUE INDEX item_landed_seq ON item(landed_seq)");
}

void v8(Database& db) { db.execute("ALTER TABLE item ADD COLUMN source_page TEXT"); }

// What a source said about a file has a table of its own, so that a list of files never carries it.
void v9(Database& db) {
  apply_statements(db, {"ALTER TABLE item ADD COLUMN kind TEXT", "ALTER TABLE item ADD COLUMN width INTEGER",
                        "ALTER TABLE item ADD COLUMN height INTEGER", "ALTER TABLE item ADD COLUMN duration INTEGER",
                        "ALTER TABLE item ADD COLUMN published_at TEXT"});
  db.execute(R"(CREATE TABLE item_meta (
      key     TEXT PRIMARY KEY REFERENCES item(key) ON DELETE CASCADE,
      fields  TEXT NOT NULL,
      dropped INTEGER NOT NULL DEFAULT 0))");
}

void v10(Database& db) { db.execute("ALTER TABLE item RENAME COLUMN kind TO category"); }

// Looks only at files of the category "other", so that nothing a plug-in stated is overwritten.
void repair_categories(Database& db) {
  const auto category = [](const Row& row) {
    return qv_sdk::text::text_of(qv_sdk::category_of_name(row.get<std::string_view>("path")));
  };
  fill_column(db, "category",
              db.query("SELECT key, path FROM item WHERE category = ? AND path IS NOT NULL AND path != ''",
                       FileCategory::OTHER),
              category);
}

void v12(Database& db) { db.execute("ALTER TABLE item ADD COLUMN outside INTEGER NOT NULL DEFAULT 0"); }

void v13(Database& db) { db.execute("ALTER TABLE item ADD COLUMN description TEXT"); }

// Under its old id every file would count as never fetched. A key stays as it is, whatever it begins with: it still
// names the same file.
void v15(Database& db) {
  for (const auto& [from, to] : {std::pair("yt-dlp", "video-downloader"), {"gallery-dl", "gallery-downloader"}}) {
    db.execute("UPDATE item SET plugin_id = ? WHERE plugin_id = ?", to, from);
    db.execute("UPDATE item_group SET plugin_id = ? WHERE plugin_id = ?", to, from);
  }
}

constexpr Migration STEPS[] = {
    {1, "project schema: registry, groups, journal", v1},
    {2, "item: transport payload replaces referer and cookies", v2},
    {3, "item: resume payload replaces validator and resume_impossible", v3},
    {4, "item: (plugin_id, state) index replaces the one on state alone", v4},
    {5, "item: arrival order plus the person's marks (seen, favorite)", v5},
    {6, "item: thumbnail state — generated at, failed at", v6},
    {7, "item: landing order, separate from the order files were announced in", v7},
    {8, "item: source_page — the page a file was found on", v8},
    {9, "item: what a file is — kind, pixels, duration, publication date, plugin metadata", v9},
    {10, "item: kind becomes category, freeing the word for the record kind", v10},
    {11, "item: category worked out again where a name was read as an address", repair_categories},
    {12, "item: outside — the file lives beyond what this project is about", v12},
    {13, "item: description — what the file has to say about itself", v13},
    {14, "item: category repaired where the name gained its extension after _v11", repair_categories},
    {15, "item: plugin_id follows the two plugins that took ids of their own", v15},
};

}  // namespace

constexpr std::span<const Migration> project_db::MIGRATIONS = STEPS;

Database open_project_db(const std::filesystem::path& project_dir, const OpenOptions& options) {
  return open_database(project_dir / PROJECT_DB_NAME, project_db::MIGRATIONS, options);
}

/// Whoever writes to the database file has its write-ahead log open, and that exists until they have closed it. If
/// somebody has come and gone between two calls, the file has another time, since the first call found an old one.
std::optional<qv_sdk::platform::File::Status> idle_project_db(const std::filesystem::path& project_dir) {
  constexpr std::chrono::seconds COARSEST(4);  // twice the step in which a disk keeps times
  const std::filesystem::path file = project_dir / PROJECT_DB_NAME;
  if (std::filesystem::exists(file.string() + "-wal")) {
    return std::nullopt;
  }
  const auto found = qv_sdk::platform::status_of(file);
  return found && found->modified < std::chrono::system_clock::now() - COARSEST ? found : std::nullopt;
}

}  // namespace qv_core::storage
