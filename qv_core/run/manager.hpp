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

/// Which projects run, and which wait for that. There is one queue, and the projects that run are its front part.
namespace qv_core::run {

inline constexpr ClockSeconds PROGRESS_EVERY{0.25};  ///< as it is published
inline constexpr ClockSeconds ARRIVALS_EVERY{1.0};   ///< the least time between two announcements of one run

/// What became of the wish to run a project.
struct Placement {
  std::string project_id;
  std::optional<RunStatus> run{};          ///< if it began at once
  std::optional<std::int64_t> position{};  ///< else its place among those that wait, from one

  bool started() const { return run.has_value(); }
};

/// How a run was asked for.
struct Wish {
  std::string trigger = "manual";
  bool resume = false;     ///< go on where the last run has stopped
  std::string asked_by{};  ///< as that caller names itself
};

/// While this is held, the project can't run.
using Hold = qv_sdk::Claims<>::Claim;

/// All that runs is started, stopped and ended here. What isn't awaited happens in one step, so nothing ever sees a run
/// that has half begun or half ended.
class RunManager {
 public:
  RunManager(storage::Database& core_db, RunServices services);

  // The window of projects that run at once.

  /// Queues the project, which may begin at once. Throws RunError when it runs or waits already, and when its turn has
  /// come and it can't run; or the DatabaseError when there is no room to put that on record.
  Placement start(const Project& project, const Wish& wish = {});

  /// Takes a project out that waits, and answers whether it did.
  bool cancel_queued(std::string_view project_id);

  /// Takes the project out of the queue and of the offer to restore one, and lets it neither wait nor run until its
  /// files are gone. Throws RunError when it runs, or when somebody else deletes it already.
  Hold hold_for_deletion(const Project& project);

  /// Waits until the queue, as it is now, would outlive the core.
  awaitable<void> until_queue_saved() { return queue_.until_saved(); }

  /// For runs that begin from now on. A wider window lets the next projects in.
  void retune(const RunSettings& settings);
  std::int64_t max_runs() const { return settings_.max_runs; }

  // One run, by its id. All of these throw UnknownRun, but `status` also knows those that have ended since the start.

  RunStatus status(std::string_view run_id) const;

  /// Asks it to end, and answers at once.
  RunStatus stop(std::string_view run_id);
  std::unique_ptr<Viewer> watch(std::string_view run_id) { return find_live(run_id).watch(); }
  void relay(std::string_view run_id, qv_sdk::text::JsonObject payload) { find_live(run_id).relay(std::move(payload)); }

  /// Answers whether a run's worker has this address.
  bool tell(std::string_view address, const qv_sdk::commands::SettingsChanged& change);

  // What a person sees.

  /// The runs that are going, in the order in which they began.
  std::vector<RunStatus> live() const;
  bool is_running(std::string_view project_id) const { return run_of(project_id) != nullptr; }

  /// For each of these projects its run, or else its last one. Those that never ran aren't in it.
  awaitable<LatestRuns::ByProject> for_projects(std::vector<std::string> project_ids);

  /// How many of a project's items are in which state, or nothing when only its database can tell. What a run writes at
  /// this moment may be missing.
  awaitable<std::optional<Counts>> counts_of(const Project& project);

  /// To be called before somebody else changes the states of a project's items, and `recount` after that.
  void expect_recount(std::string_view project_id) { latest_.expect_recount(project_id); }
  awaitable<void> recount(std::string project_id);

  /// Notes what a project holds, unless that was counted before what is noted already.
  void note_files(const std::string& project_id, const Holdings& held);

  /// For a project that is deleted.
  void forget(const std::string& project_id);

  /// Draws a cover for a project that has lost its own, in the background.
  void renew_cover(Project project) { rhythms_.start(draw_cover(services_, std::move(project))); }

  /// The places of the projects that wait, from one.
  std::map<std::string, std::int64_t, std::less<>> queued_positions() const;

  // What the last launch of the core has left in the queue.

  /// From then on, what a full disk or a locked database keeps from being written is tried again and again.
  void open_saved_queue();
  bool has_offer() const { return offer_.stands(); }

  /// Queues what was offered, and answers how much of it was new.
  std::int64_t accept_restore();
  void decline_restore() { offer_.withdraw(); }

  // For the event stream.
  std::vector<Event> live_events() const;
  std::vector<Event> queue_events() const;
  void note_interface_joined() { offer_.note_interface_joined(); }

  /// Stops every run and waits for its end. From now on nothing begins.
  awaitable<void> shutdown();

 private:
  struct Live {
    std::shared_ptr<Run> run;
    qv_sdk::text::JsonObject published{};  ///< its status, as the interfaces were last told
  };
  /// What a run has left to be put on record.
  struct Owed {
    std::string run_id;
    std::string_view what;
    std::function<void()> write;
    bool is_late = false;  ///< a first try has failed, and it may succeed later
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
  void conclude(Run& run, const std::optional<Left>& left);
  void write_owed();

  awaitable<void> tick();
  void tell_progress();
  void announce_arrivals(Run& run);

  /// The end of every step that may have changed the queue.
  void publish_queue();
  qv_sdk::text::JsonObject queue_payload() const;

  History history_;
  RunServices services_;
  RunSettings settings_;

  RunQueue queue_;
  std::vector<Live> live_;                                                   ///< in the order in which they began
  std::unordered_map<std::string, std::shared_ptr<const RunStatus>> ended_;  ///< since the core's start, by their ids
  LatestRuns latest_;
  std::deque<Owed> owed_;
  std::unordered_map<std::string, std::uint64_t> noted_;  ///< by project, the number of the latest holdings
  qv_sdk::Claims<> being_deleted_;
  qv_sdk::text::JsonObject published_queue_;

  bool is_closing_ = false;
  bool is_ticking_ = false;
  loop::TaskGroup runs_;
  loop::TaskGroup rhythms_;
  loop::BackgroundLoop late_writes_;
  RestoreOffer offer_;
};

}  // namespace qv_core::run
