#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "qv_core/ipc/requests.hpp"
#include "qv_core/run/audience.hpp"
#include "qv_core/run/batches.hpp"
#include "qv_core/run/cover_drawing.hpp"
#include "qv_core/run/neighbours.hpp"
#include "qv_core/run/progress.hpp"
#include "qv_core/run/services.hpp"
#include "qv_sdk/manifest.hpp"

namespace qv_core::run {

/// What landed in a run, as far as the interface hasn't been told.
class Arrivals {
 public:
  void add(std::int64_t up_to, std::size_t files);

  bool are_owed() const { return up_to_ > announced_; }
  const std::optional<ClockSeconds>& last_announced() const { return last_announced_; }

  /// What "items.arrived" says, apart from whose files they are. Nothing is owed then.
  qv_sdk::text::JsonObject announce(ClockSeconds now);

 private:
  std::int64_t up_to_ = 0;  ///< these two are numbers of landings
  std::int64_t announced_ = 0;
  std::int64_t added_ = 0;
  std::optional<ClockSeconds> last_announced_;
};

/// One project that is being worked on by one worker of its plug-in, from the destination to the settled result.
class Run {
 public:
  struct Order {
    std::string id;
    Project project;
    std::shared_ptr<const qv_sdk::Manifest> manifest;  ///< null for a run that is refused
    RunSettings settings;
    bool resumed = false;
    std::string asked_by{};
    std::string refusal{};  ///< why the project can't run: this run then fails at once, and says so
  };

  struct Hooks {
    /// Called during the run whenever its worker has changed its mind on whether it can be continued, so that it can be
    /// even if nothing is left of this process.
    std::function<void(bool)> note_resumable;

    /// The run that works on a project, or null.
    std::function<std::shared_ptr<const Run>(std::string_view project_id)> run_of;
  };

  Run(Order order, const RunServices& services, Hooks hooks);
  Run(const Run&) = delete;
  Run& operator=(const Run&) = delete;
  ~Run() { audience_->end(); }

  const std::string& id() const { return order_.id; }
  const Project& project() const { return order_.project; }

  /// The whole of it. Whatever fails is the run's result. However it ends, the worker is gone by then.
  awaitable<void> execute();

  /// Tells the worker once. One that is still there after a while is ended.
  void request_stop();

  /// From now on it is finished, for those who watch it too. `left` is what the project's items have come to: its own
  /// tally is old when its last words couldn't be written, or have been after it had given up on that. Nothing if
  /// nobody can tell.
  void end(const std::optional<Tally>& left);

  /// For after that: the project gets a cover if any of its files can give it one.
  awaitable<void> finish_cover() { return cover_.finish(); }

  RunStatus status() const;

  /// Nothing before the project's files were first counted.
  std::optional<Counts> counts() const { return tally_number_ > 0 ? counts_ : std::nullopt; }
  std::optional<bool> resumable() const { return resumable_; }

  /// For when somebody else has changed the states of items.
  awaitable<void> recount();

  Arrivals& arrivals() { return arrivals_; }
  Progress& progress() { return progress_; }

  // The worker's side of the run: there is none before its handshake, nor after its end.

  /// Answers whether there is a worker to tell.
  bool tell(const qv_sdk::commands::SettingsChanged& change);
  void relay(qv_sdk::text::JsonObject payload);
  std::unique_ptr<Viewer> watch() { return std::make_unique<Viewer>(audience_); }

 private:
  awaitable<void> attempt(awaitable<void> step);
  awaitable<void> prepare();
  awaitable<void> settle();
  awaitable<void> converse();
  awaitable<void> read_frames();
  awaitable<void> handle(qv_sdk::Message frame);
  void note_applied(Applied applied);
  void note_counts(const Tally& tally);
  void show(std::vector<Landed> files);
  void note_outcome(const qv_sdk::text::JsonObject& outcome);
  awaitable<void> write_line(std::string key, qv_sdk::text::JsonObject params, std::optional<std::string> category);
  void settle_result();
  qv_sdk::commands::Start start_order() const;
  void send_if_possible(const auto& command);
  void say_how_many_are_watching();

  // What the worker may ask.
  awaitable<void> serve(ipc::Rpc request);
  awaitable<void> look_up(ipc::Rpc request);
  awaitable<qv_sdk::text::Json> answer(std::string method, qv_sdk::text::JsonObject params);
  awaitable<qv_sdk::text::Json> cancel_items(std::vector<std::string> keys);
  awaitable<qv_sdk::text::Json> holders_of(std::string name, std::string key);
  const Neighbours& neighbours();
  std::optional<NeighbourRecords::Time> neighbours_live_since();

  /// Ends once a stop was asked for, and the worker has had its time to leave.
  awaitable<void> overdue();
  awaitable<void> enforce_stop();

  Order order_;
  const RunServices& services_;
  const Hooks hooks_;
  const NeighbourRecords::Time began_ = std::chrono::system_clock::now();
  RunState state_ = RunState::STARTING;
  std::optional<Ending> ending_;
  std::optional<bool> resumable_;  ///< nothing until the worker has said
  bool has_spoken_ = false;        ///< the worker has given an outcome
  bool shows_videos_ = false;      ///< this machine can make thumbnails of them
  loop::Condition stopping_;

  std::filesystem::path home_dir_;
  OpenRecords records_;
  Neighbours neighbours_;         ///< null until somebody asks
  std::uint64_t generation_ = 0;  ///< of the projects that they were found among
  NeighbourRecords neighbour_records_;
  Batches batches_;
  std::optional<ipc::WorkerSession> session_;  ///< from the handshake to the end of the conversation
  loop::TaskGroup installs_;                   ///< of recipes that the worker waits for
  loop::TaskGroup lookups_;                    ///< of names that its files may get
  std::optional<Counts> counts_ = Counts();
  std::uint64_t tally_number_ = 0;  ///< of the tally that `counts_` come from
  Progress progress_;
  Arrivals arrivals_;
  CoverDrawing cover_;
  std::shared_ptr<Audience> audience_;
};

}  // namespace qv_core::run
