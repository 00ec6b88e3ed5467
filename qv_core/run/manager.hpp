#pragma once

#include <cstdint>
#include <deque>
#include <exception>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "qv_core/events.hpp"
#include "qv_core/lifetime.hpp"
#include "qv_core/plugins/registry.hpp"
#include "qv_core/run/file_counts.hpp"
#include "qv_core/run/history.hpp"
#include "qv_core/run/latest_runs.hpp"
#include "qv_core/run/restore_offer.hpp"
#include "qv_core/run/run.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "qv_sdk/support/claims.hpp"

/// Which projects run, and which wait in the queue. Those that run are in it, too, and are its front part.
namespace qv_core::run {

inline constexpr ClockSeconds PROGRESS_EVERY{0.25};  ///< how often progress is published, if it has changed
inline constexpr ClockSeconds ARRIVALS_EVERY{1.0};   ///< the least time between two events for the files of one run

/// Whether a project that was asked to run has begun, or waits.
struct Placement {
  std::string project_id;
  std::optional<RunStatus> run{};          ///< if it began at once
  std::optional<std::int64_t> position{};  ///< otherwise its place among those that wait, from 1

  bool started() const { return run.has_value(); }
};

/// How a run is requested.
struct RunRequest {
  std::string trigger = "manual";
  bool resume = false;     ///< go on where the last run has stopped
  std::string asked_by{};  ///< the name that the caller gives itself
};

/// While this is held, the project can't run.
using DeletionLock = qv_sdk::Claims<>::Claim;

/// Starts, stops and ends all runs. Belongs to the loop's thread. A function that isn't awaited finishes in one step,
/// so that nobody ever sees a run that has half begun or half ended.
class RunManager {
 public:
  RunManager(storage::Database& core_db, RunServices services);

  // The queue, and the projects that run at once.

  /// Queues the project. Its run begins at once if fewer than `max_runs` projects run. Throws RunError if the project
  /// runs or waits already, if it is being deleted, or if it is the next to run and can't. Throws DatabaseError if the
  /// run can't be put on record for now, as on a full disk.
  Placement start(const Project& project, const RunRequest& request = {});

  /// Takes a waiting project out of the queue. Returns false if it didn't wait.
  bool cancel_queued(std::string_view project_id);

  /// Removes the project from the queue and from the offer to restore one. As long as the caller keeps the lock, the
  /// project can neither wait nor run. Throws RunError if it runs, or if it is being deleted already.
  DeletionLock lock_for_deletion(const Project& project);

  /// Waits until the queue is in its file as it is now. Doesn't throw if that fails, see `RunQueue::until_saved`.
  awaitable<void> until_queue_saved() { return queue_.until_saved(); }

  /// Sets what holds for runs that begin from now on. If more may run at once than before, the next projects begin now.
  void retune(const RunSettings& settings);
  std::int64_t max_runs() const { return settings_.max_runs; }

  // One run, by its id. These throw UnknownRun unless the run is going, but `status` also knows those that have ended
  // since the core's start.

  RunStatus status(std::string_view run_id) const;

  /// Asks the run to end. Returns its status, without waiting for the end.
  RunStatus stop(std::string_view run_id);
  std::unique_ptr<Viewer> watch(std::string_view run_id) { return find_live(run_id).watch(); }
  void relay(std::string_view run_id, qv_sdk::text::JsonObject payload) { find_live(run_id).relay(std::move(payload)); }

  /// Sends the change to the worker with this address. Returns false if no run has such a worker at the moment.
  bool send_settings(std::string_view address, const qv_sdk::commands::SettingsChanged& change);

  // What a person sees.

  /// Returns the runs that are going, in the order in which they began.
  std::vector<RunStatus> live() const;
  bool is_running(std::string_view project_id) const { return run_of(project_id) != nullptr; }

  /// Returns the present run of each of these projects, or otherwise its last one. Leaves out projects that have never
  /// run.
  awaitable<LatestRuns::ByProject> for_projects(std::vector<std::string> project_ids);

  /// Returns how many of a project's items are in which state. What a run writes at this moment may be missing. Returns
  /// `std::nullopt` if only the project's database can tell.
  awaitable<std::optional<Counts>> counts_of(const Project& project);

  /// To be called before anything but a run changes the states of a project's items. `recount` is to be called after
  /// that.
  void invalidate_counts(std::string_view project_id) { latest_.invalidate_counts(project_id); }
  awaitable<void> recount(std::string project_id);

  /// Stores what a project holds, unless a later count is stored already.
  void note_files(const std::string& project_id, const Holdings& holdings);

  /// Drops what is known of a project that is being deleted.
  void forget(const std::string& project_id);

  /// Draws a cover for a project that has lost its own, in the background.
  void renew_cover(Project project) { background_.start(draw_cover(services_, std::move(project))); }

  /// Returns the places of the projects that wait, from 1.
  std::map<std::string, std::int64_t, std::less<>> queued_positions() const;

  // What the last launch of the core has left in the queue.

  /// Offers the saved queue. To be called once, when the core starts: what a full disk or a locked database keeps from
  /// being written is tried again and again from then on.
  void open_saved_queue();
  bool has_offer() const { return offer_.is_open(); }

  /// Queues the projects that were offered. Returns how many weren't in the queue yet.
  std::int64_t accept_restore();
  void decline_restore() { offer_.withdraw(); }

  // For the event stream.
  std::vector<Event> live_events() const;
  std::vector<Event> queue_events() const;
  void note_interface_joined() { offer_.note_interface_joined(); }

  /// Stops all runs and waits for their ends, but cancels those that take too long. No run begins any more.
  awaitable<void> shutdown();

 private:
  struct LiveRun {
    std::shared_ptr<Run> run;
    qv_sdk::text::JsonObject published{};  ///< its status, as it was last published
  };
  /// Something about a run that is still to be written to the core's database.
  struct PendingWrite {
    std::string run_id;
    std::string_view what;
    std::function<void()> write;
    bool has_failed = false;  ///< and is to be tried again
  };

  Run& find_live(std::string_view run_id) const;
  std::shared_ptr<Run> run_of(std::string_view project_id) const;
  ProjectIds running_projects() const;

  std::exception_ptr start_waiting_runs(std::string_view requested_id = "");
  void start_run(const QueueEntry& entry, bool has_caller);
  std::shared_ptr<const qv_sdk::Manifest> manifest_for(const Project& project) const;
  std::exception_ptr retire(const std::string& project_id, const std::exception_ptr& refusal);
  void note_refusal(const std::string& project_id, std::string_view reason);

  awaitable<void> supervise(const std::shared_ptr<Run>& run);
  void conclude(Run& run, const std::optional<CountsAfterRun>& counts);
  awaitable<void> count_after_kill(std::string run_id, Project project);
  void queue_holdings(const std::string& run_id, const std::string& project_id,
                      const std::optional<CountsAfterRun>& counts);
  void write_pending();

  awaitable<void> tick();
  void publish_progress();
  void publish_arrivals(Run& run);

  /// Publishes the queue if it has changed. Every step that may have changed it ends with this call.
  void publish_queue();
  qv_sdk::text::JsonObject queue_payload() const;

  History history_;
  RunServices services_;
  RunSettings settings_;

  RunQueue queue_;
  std::vector<LiveRun> live_;                                                ///< in the order in which they began
  std::unordered_map<std::string, std::shared_ptr<const RunStatus>> ended_;  ///< since the core's start, by their ids
  LatestRuns latest_;
  std::deque<PendingWrite> pending_writes_;
  std::unordered_map<std::string, std::uint64_t> latest_holdings_;  ///< by project, the number of the latest holdings
  qv_sdk::Claims<> being_deleted_;
  qv_sdk::text::JsonObject published_queue_;

  bool is_closing_ = false;
  bool is_ticking_ = false;
  loop::TaskGroup runs_;
  loop::TaskGroup background_;
  loop::PeriodicTask retry_task_;
  RestoreOffer offer_;
};

}  // namespace qv_core::run
