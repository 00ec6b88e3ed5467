/*
 * Copies a project into a row of `deleted_project`, and makes a project from such a row again.
 * `remember` reads the `project` row itself, so it has to run before that is deleted. Records come
 * back through `read`, which leaves out rows that `record_in` can't convert; to `restore`, such a
 * row is therefore the same as a missing one.
 */
#include "qv_core/trash.hpp"

#include <fmt/core.h>

#include "qv_core/isotime.hpp"
#include "qv_core/storage/stored_json.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/quote.hpp"

namespace qv_core {
namespace {

namespace text = qv_sdk::text;
using storage::Row;
using text::Json;
using text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.trash");

/// Returns the JSON in a column, or null if it is empty, as in the records of an older version.
Json json_in(const Row& row, std::string_view column) {
  const auto written = row.get<std::optional<std::string_view>>(column).value_or("");
  return written.empty() ? Json() : text::read_json(written);
}

DeletedProject record_in(const Row& row) {
  // Any JSON here that isn't an object, null included, means that there is no schedule.
  const Json schedule = json_in(row, "schedule");
  return {
      .id = row.get<std::string>("id"),
      .destination = row.get<std::string>("destination"),
      .files_removed = row.get<bool>("files_removed"),
      .deleted_at = row.get<std::string>("deleted_at"),
      .description = row.get<std::optional<std::string>>("description"),
      .project = {.name = row.get<std::string>("name"),
                  .sources = texts_in(json_in(row, "sources")),
                  .plugin_id = row.get<std::optional<std::string>>("plugin_id"),
                  .schedule = schedule.is<JsonObject>() ? std::optional(schedule.as<JsonObject>()) : std::nullopt,
                  .tags = texts_in(json_in(row, "tags")),
                  .seen = true},
      .settings = {text::or_empty<JsonObject>(json_in(row, "settings")),
                   text::or_empty<JsonObject>(json_in(row, "section_settings"))},
  };
}

}  // namespace

UnknownRecord::UnknownRecord(std::string_view id) : std::runtime_error("no trash record " + text::quote(id)), id_(id) {}

void TrashRepository::remember(const Project& project, bool files_removed) {
  const auto limit = limit_();
  // A negative limit counts as 0. Nothing is published in this case, as no record is made.
  if (limit && *limit <= 0) {
    clear();
    return;
  }
  const StoredSettings stored = projects_.stored_settings(project);
  // Name, destination, plug-in, description and schedule are copied within the database, in their
  // stored form. If no project has this id, the SELECT is empty and no record is added.
  db_.execute(
      "INSERT INTO deleted_project (id, name, destination, plugin_id, sources, tags, settings, section_settings, "
      "description, schedule, files_removed, deleted_at) "
      "SELECT ?, name, destination, plugin_id, ?, ?, ?, ?, description, schedule, ?, ? FROM project WHERE id = ?",
      new_id(), storage::stored_text(text::array_of(project.sources)),
      storage::stored_text(text::array_of(project.tags)), storage::stored_text(stored.settings),
      storage::stored_text(stored.sections), files_removed, iso_now(), project.id);
  // Runs after the insertion, so the new record counts: with a limit of 3 and three older records,
  // the oldest goes.
  if (limit) {
    evict(*limit);
  } else {
    LOG.warning("the trash's limit can't be read, so no record makes room");
  }
  projects_.publish_change(project.id, "trashed");
}

template <class... Values>
std::vector<DeletedProject> TrashRepository::read(std::string_view condition, const Values&... values) const {
  std::vector<DeletedProject> records;
  // `condition` becomes part of the SQL, so pass only fixed text there, and data through `values`.
  for (const Row& row : db_.query(fmt::format("SELECT * FROM deleted_project {}", condition), values...)) {
    // Inside the loop, so that one bad row doesn't hide the others.
    try {
      records.push_back(record_in(row));
    } catch (const std::runtime_error& error) {  // of the database, or of a column's JSON
      LOG.warning("a record in the trash can't be read: {}", error.what());
    }
  }
  return records;
}

// `rowid` decides between records with the same time.
std::vector<DeletedProject> TrashRepository::list() const { return read("ORDER BY deleted_at DESC, rowid DESC"); }

Project TrashRepository::restore(std::string_view id) {
  const std::vector<DeletedProject> found = read("WHERE id = ?", id);
  if (found.empty()) {
    throw UnknownRecord(id);
  }
  const DeletedProject& record = found.front();
  Project project;
  // One transaction for both steps, so that a project doesn't come back while its record stays, or
  // the other way round.
  projects_.transaction([&] {
    project = projects_.create_again(record.project, record.destination, record.settings);
    // `NewProject` is filled without the description, so that is set in a second step, which
    // returns the project anew.
    if (record.description) {
      project = projects_.set_description(project.id, record.description);
    }
    forget(id);
    projects_.publish_change(project.id, "restored");
  });
  return project;
}

void TrashRepository::forget(std::string_view id) {
  // No deleted row means that the id was unknown. Within `restore`, this exception also ends the
  // transaction.
  if (db_.execute("DELETE FROM deleted_project WHERE id = ?", id) == 0) {
    throw UnknownRecord(id);
  }
}

void TrashRepository::clear() { db_.execute("DELETE FROM deleted_project"); }

// Goes by the order in which the records were written: after the clock was set back, the newest one has an old date.
void TrashRepository::evict(std::int64_t limit) {
  // With a limit of 2 and rows 5 to 8, the offset skips 8 and 7, and rows 6 and 5 are deleted.
  // SQLite takes OFFSET only after a LIMIT, and -1 stands for no limit.
  db_.execute(
      "DELETE FROM deleted_project WHERE id IN (SELECT id FROM deleted_project ORDER BY rowid DESC LIMIT -1 OFFSET ?)",
      limit);
}

}  // namespace qv_core
