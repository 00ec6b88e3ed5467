/*
 * Adds, removes, trims and lists the lines of a project's journal. Lines are found again by
 * comparing their stored text, so writing and removing have to prepare `params` in the same way.
 * Age goes by id and not by time, so a clock that is set back changes neither the order of the
 * lines nor which are trimmed.
 */
#include "qv_core/run/journal.hpp"

#include <algorithm>

#include "qv_core/isotime.hpp"
#include "qv_core/sources.hpp"
#include "qv_core/storage/gradual.hpp"
#include "qv_core/storage/stored_json.hpp"

namespace qv_core::run {

using qv_sdk::text::JsonArray;
using qv_sdk::text::JsonObject;

void Journal::write(std::string_view key, const JsonObject& params, std::optional<std::string_view> category) {
  db_.execute("INSERT INTO journal (at, category, key, params) VALUES (?,?,?,?)", iso_now_to_the_millisecond(),
              category, key, storage::stored_text(hide_logins(params)));
}

void Journal::remove_uncategorised(std::string_view key, const JsonObject& params, std::string_view since) {
  // `at` is compared as it was stored, so `since` needs the format that `write` uses. Without
  // `hide_logins`, a line whose address had a login would never match.
  db_.execute("DELETE FROM journal WHERE at >= ? AND category IS NULL AND key = ? AND params = ?", since, key,
              storage::stored_text(hide_logins(params)));
}

std::int64_t Journal::trim(std::int64_t limit) {
  // Finds the newest line that has to go. With the ids 1 to 5 and a limit of 3, it skips 5, 4 and
  // 3 and finds 2. With three lines or fewer it finds none, and `id <= NULL` is true of no line. A
  // negative limit counts as 0, which removes all.
  const auto last_to_remove = db_.value<std::optional<std::int64_t>>(
      "SELECT id FROM journal ORDER BY id DESC LIMIT 1 OFFSET ?", std::max<std::int64_t>(limit, 0));
  return storage::change_gradually(db_, {.table = "journal", .what = "DELETE FROM journal", .where = "id <= ?1"},
                                   last_to_remove);
}

JsonArray Journal::entries(std::int64_t limit, const std::optional<std::string>& category) const {
  JsonArray lines;
  // Without a category, `?1 IS NULL` lets each line through. With one, lines that have no category
  // are left out.
  for (const storage::Row& row :
       db_.query("SELECT id, at, category, key, params FROM journal WHERE category = ?1 OR ?1 IS NULL "
                 "ORDER BY id DESC LIMIT ?2",
                 category, limit)) {
    lines.emplace_back(JsonObject{{"at", row.get<std::string>("at")},
                                  {"category", row.get<std::optional<std::string>>("category")},
                                  {"key", row.get<std::string>("key")},
                                  {"params", read_stored_object(row, "params", "a line of the journal")}});
  }
  return lines;
}

}  // namespace qv_core::run
