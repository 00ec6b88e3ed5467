/*
 * Writes a run's row when it begins, completes it when it ends, and rebuilds a project's latest
 * run from it. `begin` has to come first, since `note_resumable` and `finish` only update the row.
 * The row and its journal line share a transaction, so neither is stored without the other. Counts
 * live apart, one record per project, marked with the id of the run they belong to, and are
 * believed only if that mark fits the run that was read.
 */
#include "qv_core/run/history.hpp"

#include "qv_core/isotime.hpp"
#include "qv_core/storage/stored_json.hpp"

namespace qv_core::run {

using namespace qv_sdk::text;

namespace {

/// The counts are stored among the settings, as values of this owner whose keys are the projects' ids. A table of their
/// own would be a new version of the database, which no older version of the program opens.
constexpr std::string_view COUNTS = "run-counts";

}  // namespace

void History::begin(const RunStatus& run, std::string_view trigger) {
  db_.transaction([&] {
    // No result or end is stored here. A row that still has none at the next start tells that the
    // run was cut off.
    db_.execute(
        "INSERT INTO run (id, project_id, plugin_id, trigger, resumed, resumable, started_at) VALUES (?,?,?,?,?,?,?)",
        run.id, run.project_id, run.plugin_id, trigger, run.resumed, run.resumable, run.started_at);
    write_line(run.project_id, "run.started", {{"run", run.id}, {"trigger", trigger}});
  });
}

void History::note_resumable(std::string_view run_id, bool resumable) {
  db_.execute("UPDATE run SET resumable = ? WHERE id = ?", resumable, run_id);
}

void History::finish(const RunStatus& run, std::string_view finished_at) {
  db_.transaction([&] {
    // Missing error parameters are stored as an empty object, which `last_of` turns back into
    // `std::nullopt`.
    db_.execute("UPDATE run SET finished_at = ?, result = ?, error_key = ?, params = ?, resumable = ? WHERE id = ?",
                finished_at, run.result, run.error_key, storage::stored_text(run.error_params.value_or(JsonObject())),
                run.resumable, run.id);
    // This overload opens no transaction of its own, so the counts are stored together with the
    // end of the run.
    keep_counts(run);
    write_line(run.project_id, run.result == RunResult::STOPPED ? "run.stopped" : "run.finished",
               {{"run", run.id}, {"result", run.result}});
  });
}

void History::write_refusal(std::string_view project_id, std::string_view reason) {
  write_line(project_id, "run.refused", {{"reason", reason}});
}

/// The latest run is the one that was stored last: the clock may have been set back since the one before.
std::optional<RunStatus> History::last_of(std::string_view project_id) const {
  // The owner is compared in the join and not in `WHERE`, which would lose a run that has no
  // stored counts.
  for (const storage::Row& row : db_.query("SELECT run.*, setting.value AS counts FROM run "
                                           "LEFT JOIN setting ON owner = ? AND key = project_id "
                                           "WHERE run.rowid = (SELECT MAX(rowid) FROM run WHERE project_id = ?)",
                                           COUNTS, project_id)) {
    JsonObject params = read_stored_object(row, "params", "a run");
    // The record may still be that of an earlier run. If run A left its counts and the later run B
    // has none, the record names A, and B is returned without counts.
    const JsonObject counts = read_stored_object(row, "counts", "a run");
    // NULL if the run's end was never stored, or if it ended without a result. The state is
    // FINISHED all the same, so callers have to look at `result` to tell.
    const auto result = row.get<std::optional<std::string>>("result");
    return RunStatus{
        .id = row.get<std::string>("id"),
        .project_id = std::string(project_id),
        .project_name = "",
        .plugin_id = row.get<std::optional<std::string>>("plugin_id"),
        .state = RunState::FINISHED,
        .resumed = row.get<bool>("resumed"),
        .started_at = row.get<std::string>("started_at"),
        .result = result ? member_of<RunResult>(*result) : std::nullopt,
        .error_key = row.get<std::optional<std::string>>("error_key"),
        .error_params = params.empty() ? std::nullopt : std::optional(std::move(params)),
        .resumable = row.get<std::optional<bool>>("resumable"),
        .counts = counts["run"] == Json(row.get<std::string>("id"))
                      ? std::optional(Counts::from_dict(counts).active_as_pending())
                      : std::nullopt,
        .has_progress = false,
    };
  }
  return std::nullopt;
}

// One transaction for the whole batch: hundreds of projects cost a single commit, and a failure
// stores none of them.
void History::keep_counts(std::span<const std::shared_ptr<const RunStatus>> runs) {
  db_.transaction([&] {
    for (const auto& run : runs) {
      keep_counts(*run);
    }
  });
}

void History::keep_counts(const RunStatus& run) {
  // Leaves an older record in place. It does no harm, as it names another run.
  if (!run.counts) {
    return;
  }
  JsonObject counts = run.counts->to_dict();
  // The mark that `last_of` compares with the run's id.
  counts.set("run", run.id);
  db_.execute("INSERT OR REPLACE INTO setting (owner, key, value) VALUES (?, ?, ?)", COUNTS, run.project_id,
              storage::stored_text(counts));
}

void History::drop_counts(std::string_view project_id) {
  db_.execute("DELETE FROM setting WHERE owner = ? AND key = ?", COUNTS, project_id);
}

void History::write_line(std::string_view project_id, std::string_view key, const JsonObject& params) {
  db_.execute("INSERT INTO core_journal (at, project_id, key, params) VALUES (?,?,?,?)", iso_now(), project_id, key,
              storage::stored_text(params));
}

}  // namespace qv_core::run
