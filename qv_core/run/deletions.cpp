#include "qv_core/run/deletions.hpp"

#include "qv_core/isotime.hpp"
#include "qv_core/storage/stored_json.hpp"
#include "qv_sdk/loop/awaitable.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"

namespace qv_core::run {
namespace {

using qv_sdk::text::JsonObject;
using qv_sdk::text::quote;

constexpr qv_sdk::Logger LOG("qv_core.run.deletions");

/// The keys of a deletion's line in the core's journal.
constexpr std::string_view BEGUN = "project.deletion_begun";
constexpr std::string_view FILES_GONE = "project.files_deleted";

// What that line tells of a deletion that has come some way.
constexpr std::string_view SINCE = "since";
constexpr std::string_view LAST = "last";

std::string params_of(const RemovalState& state) {
  return storage::stored_text(JsonObject{{SINCE, state.since.time_since_epoch().count()}, {LAST, state.last}});
}

/// Returns how far a deletion had come when the core ended. Lines of older versions don't tell.
RemovalState state_in(const storage::Row& line) {
  const JsonObject params = storage::read_stored_object(line, "params", "a deletion");
  const auto since = to_integer(params[SINCE]);
  return {
      .since = since ? qv_sdk::platform::FileTime(std::chrono::nanoseconds(*since)) : std::chrono::system_clock::now(),
      .last = qv_sdk::text::text_or_empty(params[LAST]),
      .is_resumed = true};
}

}  // namespace

awaitable<cleanup::Removal> Deletions::remove(std::string project_id, bool with_files) {
  Project project = services_.projects.get(project_id);
  DeletionLock lock = services_.runs.lock_for_deletion(project);
  co_await reserve_space();
  if (!with_files) {
    co_await services_.files.copy_versions_to_neighbours(project,
                                                         services_.projects.neighbours_of(project, Disk::unknown()));
    co_await remove_partial_files(project);
    co_await remove_project(project_id, false);
    co_return cleanup::Removal();
  }
  services_.core_db.execute("INSERT INTO core_journal (at, project_id, key, params) VALUES (?, ?, ?, ?)", iso_now(),
                            project_id, BEGUN, params_of({.since = std::chrono::system_clock::now()}));
  const Deletion deletion{
      .journal_id = services_.core_db.last_row_id(), .project = std::move(project), .lock = std::move(lock)};
  try {
    co_return co_await remove_with_files(deletion);
  } catch (const std::exception&) {
    loop::rethrow_cancellation();  // the core is closing, and goes on at its next start
    cancel(deletion);
    throw;
  }
}

awaitable<void> Deletions::finish_interrupted() { return finish(find_interrupted()); }

std::vector<Deletions::Deletion> Deletions::find_interrupted() {
  std::vector<Deletion> deletions;
  for (const storage::Row& row : services_.core_db.query(
           "SELECT id, project_id, key, params FROM core_journal AS begun WHERE key IN (?1, ?2) AND NOT EXISTS "
           "(SELECT 1 FROM core_journal WHERE id > begun.id AND project_id = begun.project_id "
           "AND key IN (?1, ?2, 'run.started'))",
           BEGUN, FILES_GONE)) {
    Project project = services_.projects.get(row.get<std::string>("project_id"));
    DeletionLock lock = services_.runs.lock_for_deletion(project);
    deletions.push_back({.journal_id = row.get<std::int64_t>("id"),
                         .project = std::move(project),
                         .lock = std::move(lock),
                         .are_files_gone = row.get<std::string_view>("key") == FILES_GONE,
                         .saved_state = state_in(row)});
  }
  return deletions;
}

awaitable<void> Deletions::finish(std::vector<Deletion> deletions) {
  for (Deletion& deletion : deletions) {
    const std::string name = quote(deletion.project.name);
    try {
      LOG.info("finishing the deletion of project {}, which was cut short", name);
      co_await reserve_space();
      co_await remove_with_files(deletion);
    } catch (const std::exception&) {
      loop::rethrow_cancellation();
      LOG.because(std::current_exception()).error("project {} could not be deleted, and stays", name);
      cancel(deletion);
    }
    deletion.lock.reset();
  }
  co_await services_.projects.finish_deletions();
}

awaitable<void> Deletions::reserve_space() {
  return services_.pool.run(
      [space = services_.reserved_space, core_db = services_.core_db.file()] { space.claim(core_db); });
}

/// If that fails, they stay: the person may be deleting the project because its disk is gone.
awaitable<void> Deletions::remove_partial_files(const Project& project) {
  try {
    co_await services_.files.remove_partial_files(project.id);
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).warning("the partial files of project {} stay", quote(project.name));
  }
}

awaitable<cleanup::Removal> Deletions::remove_with_files(const Deletion& deletion) {
  const std::string& id = deletion.project.id;
  cleanup::Removal removal;
  co_await services_.until_durable();
  const FileChanges::ProjectLock project_lock = co_await services_.files.lock_project(id);
  if (!deletion.are_files_gone) {  // otherwise, somebody may have put files of these names there since
    removal = co_await services_.files.remove_all(
        project_lock, deletion.saved_state.value_or(RemovalState{project_lock.owners->disk().now}),
        [&](const RemovalState& state) { save_state(deletion, state); });
    services_.core_db.execute("UPDATE core_journal SET key = ? WHERE id = ?", FILES_GONE, deletion.journal_id);
    co_await services_.until_durable();  // or the next start would remove what people have put there since
  }
  removal.folder_removed = co_await services_.files.remove_destination(project_lock);
  const bool were_removed_before = deletion.saved_state && deletion.project.files_count != 0;
  co_await remove_project(id, removal.files_removed > 0 || were_removed_before);
  co_return removal;
}

/// Writes to the deletion's line how far it has come. That only matters if the core ends now.
void Deletions::save_state(const Deletion& deletion, const RemovalState& state) {
  try {
    services_.core_db.execute("UPDATE core_journal SET params = ? WHERE id = ?", params_of(state), deletion.journal_id);
  } catch (const storage::DatabaseError& error) {
    LOG.info("how far the deletion of project {} has come isn't noted: {}", quote(deletion.project.name), error.what());
  }
}

awaitable<void> Deletions::remove_project(const std::string& project_id, bool files_removed) {
  return services_.projects.remove(project_id, [this, project_id, files_removed] {
    services_.trash.remember(services_.projects.get(project_id), files_removed);  // somebody may have renamed it
    services_.runs.forget(project_id);
  });
}

/// Removes the deletion's line from the journal: the next start must not delete what a person has been told is still
/// there.
void Deletions::cancel(const Deletion& deletion) {
  try {
    services_.core_db.execute("DELETE FROM core_journal WHERE id = ?", deletion.journal_id);
  } catch (const storage::DatabaseError& error) {
    LOG.warning("the next start will try again to delete project {}: {}", quote(deletion.project.name), error.what());
  }
}

}  // namespace qv_core::run
