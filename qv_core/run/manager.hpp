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

/// Which projects run, and which wait for their turn. All are in one queue, and those that run are its front part.
namespace qv_core::run {

inline constexpr ClockSeconds PROGRESS_EVERY{0.25};  ///< how often progress is published, if it has changed
inline constexpr ClockSeconds ARRIVALS_EVERY{1.0};   ///< the least time between two announcements of one run

/// What has come of a request to run a project.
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
using DeletionHold = qv_sdk::Claims<>::Claim;

/// Starts, stops and ends all runs. Belongs to the loop's thread. A function that isn't awaited finishes in one step,
/// so that nobody ever sees a run that has half begun or half ended.
class RunManager {
 public:
  RunManager(storage::Database& core_db, RunServices services);

  // The window of projects that run at once.

  /// Queues the project. Its run begins at once if there is room in the window. Throws RunError if the project runs or
  /// waits already, if it is being deleted, or if its turn has come and it can't run. Throws DatabaseError if the run
  /// can't be put on record for now, as on a full disk.
  Placement start(const Project& project, const RunRequest& wish = {});

  /// Takes a waiting project out of the queue. Returns false if it didn't wait.
  bool cancel_queued(std::string_view project_id);

  /// Takes the project out of the queue and of the offer to restore one. As long as the caller keeps the result, the
  /// project can neither wait nor run. Throws RunError if it runs, or if somebody else deletes it already.
  DeletionHold hold_for_deletion(const Project& project);

  /// Waits until the queue is in its file as it is now. Doesn't throw if that fails, see `RunQueue::until_saved`.
  awaitable<void> until_queue_saved() { return queue_.until_saved(); }

  /// Sets what holds for runs that begin from now on. If the window has become wider, the next projects begin at once.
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
  void expect_recount(std::string_view project_id) { latest_.expect_recount(project_id); }
  awaitable<void> recount(std::string project_id);

  /// Stores what a project holds, unless a later count is stored already.
  void note_files(const std::string& project_id, const Holdings& held);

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
  bool has_offer() const { return offer_.stands(); }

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
    qv_sdk::text::JsonObject published{};  ///< its status, as the interfaces were last told
  };
  /// Something about a run that is still to be written to the core's database.
  struct PendingWrite {
    std::string run_id;
    std::string_view what;
    std::function<void()> write;
    bool is_late = false;  ///< a first try has failed, and a later one may succeed
  };

  Run& find_live(std::string_view run_id) const;
  std::shared_ptr<Run> run_of(std::string_view project_id) const;
  ProjectIds running_projects() const;

  std::exception_ptr shift_window(std::string_view asked_for = "");
  void launch(const QueueEntry& entry, bool has_caller);
  std::shared_ptr<const qv_sdk::Manifest> manifest_for(const Project& project) const;
  std::exception_ptr retire(const std::string& project_id, const std::exception_ptr& refusal);
  void note_refusal(const std::string& project_id, std::string_view reason);

  awaitable<void> supervise(const std::shared_ptr<Run>& run);
  void conclude(Run& run, const std::optional<CountsAfterRun>& left);
  awaitable<void> count_after_kill(std::string run_id, Project project);
  void queue_totals(const std::string& run_id, const std::string& project_id,
                    const std::optional<CountsAfterRun>& left);
  void write_pending();

  awaitable<void> tick();
  void publish_progress();
  void publish_arrivals(Run& run);

  /// Tells the interfaces if the queue has changed. Every step that may have changed it ends with this call.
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
  std::unordered_map<std::string, std::uint64_t> latest_totals_;  ///< by project, the number of the latest holdings
  qv_sdk::Claims<> being_deleted_;
  qv_sdk::text::JsonObject published_queue_;

  bool is_closing_ = false;
  bool is_ticking_ = false;
  loop::TaskGroup runs_;
  loop::TaskGroup background_;
  loop::PeriodicTask late_writes_;
  RestoreOffer offer_;
};

}  // namespace qv_core::run
