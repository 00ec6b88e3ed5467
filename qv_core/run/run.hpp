#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "qv_core/ipc/requests.hpp"
#include "qv_core/run/audience.hpp"
#include "qv_core/run/cover_drawing.hpp"
#include "qv_core/run/owners.hpp"
#include "qv_core/run/progress.hpp"
#include "qv_core/run/record_queue.hpp"
#include "qv_core/run/run_settings.hpp"
#include "qv_core/run/services.hpp"
#include "qv_sdk/manifest.hpp"

/// One run: a project that is being worked on by one worker process of its plug-in, from the check of what it needs to
/// the settled result.
///
/// # Purpose
/// A run makes the destination folder, repairs the project's records and starts the worker. Until the worker has ended,
/// it writes what the worker says to the records, answers the worker's requests and follows its progress. It fetches no
/// files: the worker does. Nor does it decide when a project runs: `RunManager` does, which also keeps the history and
/// tells the interfaces.
///
/// # Threads and callers
/// A run belongs to the loop's thread and is owned by `RunManager`, which awaits `execute` once and then calls `end`
/// and `finish_cover`. The rest of the core reaches a run through the manager, by the run's id. Functions that aren't
/// awaited return at once, and may be called at any time. The work on the project's records and folders happens in the
/// pool.
///
/// # After a failure or a kill
/// - A failure becomes the run's result. `execute` throws only if it is cancelled. In either case, the worker has ended
///   by then, or hangs in a disk's driver, where no signal reaches it.
/// - If the worker crashes, falls silent or sends garbage, what it said before is still put on record. The records of
///   one frame are written together or not at all.
/// - Unless the run has completed, files that were in flight become pending again, so that the next run fetches them.
/// - `request_stop` also ends a run whose preparation or worker hangs: after `ipc::STOP_TIMEOUT`, the preparation is
///   abandoned, or the worker ended by force.
/// - If the core is killed, the system kills the worker too. What was committed to the records stays, even after a
///   power cut. The project's next run repairs the rest before it starts a worker (`ProjectRegistry::reconcile`). No
///   run begins again by itself: at its next start, the core offers the queue to the person.
namespace qv_core::run {

/// Counts the files that have landed since the last "items.arrived" event.
class Arrivals {
 public:
  /// `up_to` is the number of the latest landing.
  void add(std::int64_t up_to, std::size_t files);

  bool has_unpublished() const { return up_to_ > published_; }
  const std::optional<ClockSeconds>& last_published() const { return last_published_; }

  /// Returns the payload of "items.arrived", but for the ids of the project and the run. Counts from 0 again.
  qv_sdk::text::JsonObject take_payload(ClockSeconds now);

 private:
  std::int64_t up_to_ = 0;  ///< the number of the latest landing
  std::int64_t published_ = 0;
  std::int64_t added_ = 0;
  std::optional<ClockSeconds> last_published_;
};

/// One run of one project. The top of this file says what it guarantees.
class Run {
 public:
  struct Options {
    std::string id;
    Project project;
    std::shared_ptr<const qv_sdk::Manifest> manifest;  ///< null for a run that is refused
    RunSettings settings;
    bool resumed = false;
    bool resumable = false;  ///< it continues a run that has left something to continue
    std::string asked_by{};
    std::string refusal{};  ///< if set, the run fails at once with this reason
  };

  /// `note_resumable` is called when the worker first says whether the run can be continued, and whenever that changes.
  /// It puts that on record at once, so that it is known even if the core is killed.
  Run(Options options, const RunServices& services, std::function<void(bool)> note_resumable);
  Run(const Run&) = delete;
  Run& operator=(const Run&) = delete;
  ~Run() { audience_->end(); }

  const std::string& id() const { return options_.id; }
  const Project& project() const { return options_.project; }

  /// Carries out the whole run. To be awaited once.
  awaitable<void> execute();

  /// Asks the worker to stop, and returns at once. A worker that is still there after `ipc::STOP_TIMEOUT` is ended by
  /// force. Further calls do nothing.
  void request_stop();

  /// Marks the run as finished, also for its viewers. `final_counts` were counted after the run, or are `std::nullopt`
  /// if the project's records can't be read. The run's own counts may be old by then: its last writes may have failed,
  /// or have succeeded after it had given up on them.
  void end(const std::optional<CountsSnapshot>& final_counts);

  /// To be awaited after `end`. Gives the project a cover, if it has none and any of its files can provide one.
  awaitable<void> finish_cover() { return cover_.finish(); }

  RunStatus status() const;

  /// Returns `std::nullopt` if the project's items haven't been counted.
  std::optional<Counts> counts() const { return snapshot_number_ > 0 ? counts_ : std::nullopt; }

  /// Counts the items anew. To be called after code outside this run has changed their states.
  awaitable<void> recount();

  Arrivals& arrivals() { return arrivals_; }
  Progress& progress() { return progress_; }

  // These talk to the worker. There is none before its handshake, nor after its end.

  /// Returns false if there is no worker to tell.
  bool send(const qv_sdk::commands::SettingsChanged& change);

  /// Sends a viewer's payload to the worker, or drops it if there is none. Throws RunError if the worker has stopped
  /// reading, or if no message can carry the payload.
  void relay(qv_sdk::text::JsonObject payload);
  std::unique_ptr<Viewer> watch() { return std::make_unique<Viewer>(audience_); }

 private:
  awaitable<void> catch_failure(awaitable<void> step);
  awaitable<void> prepare();
  awaitable<void> remove_leftovers();
  awaitable<void> clean_up();
  awaitable<void> run_worker();
  awaitable<void> report_missing_files();
  awaitable<void> read_frames();
  awaitable<void> handle(qv_sdk::Message frame);
  awaitable<void> note_applied(Applied applied);
  awaitable<void> remove_unwanted(std::vector<std::string> paths);
  void note_counts(const CountsSnapshot& snapshot);
  void submit_pictures(std::vector<LandedFile> files);
  void note_outcome(const qv_sdk::text::JsonObject& outcome);
  awaitable<void> write_line(std::string key, qv_sdk::text::JsonObject params, std::optional<std::string> category);
  void decide_outcome();
  std::optional<bool> resumable() const;
  qv_sdk::commands::Start start_command() const;
  void send_if_possible(const auto& command);
  void send_viewer_count();

  // The worker's requests.
  awaitable<void> serve(ipc::Rpc request);
  awaitable<void> serve_once_written(ipc::Rpc request);
  awaitable<qv_sdk::text::Json> answer(std::string method, qv_sdk::text::JsonObject params);
  awaitable<qv_sdk::text::Json> cancel_items(std::vector<std::string> keys);

  /// Returns once `ipc::STOP_TIMEOUT` has passed since `request_stop`. Limits work that mustn't hold up a stop.
  awaitable<void> until_stop_timeout();
  awaitable<void> enforce_stop();
  awaitable<void> watch_disk();

  Options options_;
  const RunServices& services_;
  const std::function<void(bool)> note_resumable_;
  const std::chrono::system_clock::time_point began_ = std::chrono::system_clock::now();
  RunState state_ = RunState::STARTING;
  std::optional<RunOutcome> outcome_;
  std::optional<bool> resumable_;  ///< what the worker has said, or `std::nullopt` until then
  bool has_reported_ = false;      ///< the worker has given an outcome
  bool shows_videos_ = false;      ///< this machine can make thumbnails of videos
  loop::Condition stopping_;

  std::filesystem::path home_dir_;
  RunRecords records_;
  std::optional<Owners> owners_;  ///< from the preparation on
  RecordQueue record_queue_;
  std::optional<ipc::WorkerSession> session_;  ///< from the handshake to the end of the conversation
  loop::TaskGroup missing_files_check_;        ///< for files that are gone
  loop::TaskGroup installs_;                   ///< of recipes that the worker waits for
  loop::TaskGroup name_lookups_;               ///< the requests to find out who has a file of some name
  std::optional<Counts> counts_ = Counts();
  std::uint64_t snapshot_number_ = 0;  ///< of the snapshot that `counts_` come from
  Progress progress_;
  Arrivals arrivals_;
  CoverDrawing cover_;
  std::shared_ptr<Audience> audience_;
};

}  // namespace qv_core::run
