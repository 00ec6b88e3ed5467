/*
 * Takes projects from a queue, runs as many at once as the settings allow, and records how each
 * run ends. `start` queues a project, `start_waiting_runs` launches those in front, and
 * `supervise` leads each run to `conclude`, which frees its place for the next. Writes about runs
 * that have begun go through `pending_writes_`, in order, and wait there while the disk is full or
 * the database locked. Methods without a `co_await` run undivided on the loop, and several rely on
 * that. After a restart, the saved queue is only offered, until `accept_restore` puts it back.
 */
#include "qv_core/run/manager.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "qv_core/isotime.hpp"
#include "qv_core/run/file_counts.hpp"
#include "qv_core/support/secrets.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/closing.hpp"
#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/messages.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"

namespace qv_core::run {
namespace {

using namespace qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.run.manager");

constexpr std::size_t RUN_ID_BYTES = 6;
constexpr RealSeconds SHUTDOWN_TIMEOUT{30.0};  ///< of the runs, when the core closes
constexpr ClockSeconds RETRY_INTERVAL{10.0};

/// Returns whether a later try may succeed: once there is space on the disk, or another program has unlocked the
/// database.
bool is_temporary(const std::exception& error) {
  // An error of another class counts as final: a pending write is then given up, and a queued
  // project leaves the queue.
  const auto* const refusal = dynamic_cast<const storage::DatabaseError*>(&error);
  return refusal != nullptr && (refusal->is_out_of_space() || refusal->is_busy());
}

void log_end(const RunStatus& run) {
  const std::string_view result = run.result ? text_of(*run.result) : "ended";  // without one, it was cancelled
  LOG.of_run(run.id).info(
      "project {} {} {}{}: {} new file{}", quote(run.project_name), run.result == RunResult::STOPPED ? "was" : "has",
      result, run.error_key ? fmt::format(" ({})", *run.error_key) : "", run.landed, run.landed == 1 ? "" : "s");
}

}  // namespace

// Members are initialised in the order of their declaration. `queue_payload` reads `queue_` and
// `live_`, so both have to be declared before `published_queue_`.
RunManager::RunManager(storage::Database& core_db, RunServices services)
    : history_(core_db),
      services_(std::move(services)),
      queue_(services_.paths.install_dir / QUEUE_FILE, services_.executor, services_.pool),
      latest_(history_, services_.pool, services_.paths),
      published_queue_(queue_payload()),
      runs_(services_.executor, "runs"),
      background_(services_.executor, "the rhythms of the runs"),
      retry_task_("what a full disk or a locked database has held up", services_.clock,
                  [this, &core_db]() -> awaitable<ClockSeconds> {
                    // The queue is saved in a file of its own, so this is tried even while the
                    // database is locked.
                    queue_.retry_save();
                    if (!core_db.is_locked()) {  // otherwise the loop would wait for the lock, again and again
                      // Has to come before the start of runs, since a waiting project isn't
                      // started while writes are pending.
                      write_pending();
                      start_waiting_runs();
                    }
                    co_return RETRY_INTERVAL;
                  }),
      offer_(services_.events, services_.clock, background_) {}

// The queue.

Placement RunManager::start(const Project& project, const RunRequest& request) {
  const auto throw_if = [&](bool condition, std::string_view reason) {
    if (condition) {
      throw RunError(fmt::format("project {} {}", quote(project.name), reason));
    }
  };
  // Both checks come before the project is added, so a refused call leaves the queue as it was.
  throw_if(is_running(project.id), "is already running");
  throw_if(being_deleted_.has(project.id), "is being deleted");
  const bool is_new = queue_.add({.project_id = project.id,
                                  .project_number = project.number,
                                  .resume = request.resume,
                                  .trigger = request.trigger,
                                  .asked_by = request.asked_by});
  throw_if(!is_new, "is already in the queue");
  // After a lasting refusal, the project has left the queue already. After a temporary one it is
  // still there, and is taken out here: a caller who was told of a failure doesn't get a run later
  // on.
  if (const std::exception_ptr refusal = start_waiting_runs(project.id)) {
    cancel_queued(project.id);
    std::rethrow_exception(refusal);
  }
  // Reached only if the project now runs or waits, so a failed start leaves the offer standing.
  offer_.withdraw();
  if (const auto run = run_of(project.id)) {
    return {.project_id = project.id, .run = run->status()};
  }
  return {.project_id = project.id, .position = queue_.position_of(project.id, running_projects())};
}

bool RunManager::cancel_queued(std::string_view project_id) {
  // A running project still has its entry in the queue, marked as active. Without the first check,
  // this would remove the entry of a live run.
  const bool was_waiting = !is_running(project_id) && queue_.remove(project_id);
  if (was_waiting) {
    publish_queue();
  }
  return was_waiting;
}

DeletionLock RunManager::lock_for_deletion(const Project& project) {
  if (is_running(project.id)) {
    throw RunError("stop the run before deleting the project");
  }
  // From here on `start` refuses the project, so it can't be queued again after the steps below.
  DeletionLock lock = being_deleted_.try_claim(project.id);
  if (!lock) {
    throw RunError(fmt::format("project {} is being deleted", quote(project.name)));
  }
  cancel_queued(project.id);
  // `accept_restore` adds what was offered without asking whether it is being deleted, so the
  // project must not stay in the offer.
  offer_.remove(project.id);
  return lock;
}

void RunManager::retune(const RunSettings& settings) {
  // `std::exchange` stores the new settings and returns the old. Only a higher limit makes room at
  // once. With a limit lowered from 4 to 2, four runs go on, and the next starts when fewer than
  // two are left.
  if (std::exchange(settings_, settings).max_runs < settings.max_runs) {
    start_waiting_runs();
  }
}

/// Starts projects that wait, until `max_runs` projects run. One that can't start leaves the queue, so that it never
/// holds up those behind it. On a full disk, or while another program has locked the core's database, none can start,
/// and all wait on. Returns why the project `requested_id` couldn't start, or null.
std::exception_ptr RunManager::start_waiting_runs(std::string_view requested_id) {
  std::exception_ptr refusal;
  // Each turn starts a project, takes one out of the queue or leaves the loop, so the loop comes
  // to an end. `std::cmp_less` compares the true values, so a negative limit starts nothing
  // instead of turning into a huge number.
  while (!is_closing_ && std::cmp_less(live_.size(), settings_.max_runs)) {
    // Asked anew in each turn, since the one before has changed the queue or the set of running
    // projects.
    const std::vector<QueueEntry> waiting = queue_.waiting(running_projects());
    if (waiting.empty()) {
      break;
    }
    const QueueEntry& next = waiting.front();
    // Others may wait ahead of the requested project. They are started or retired first, and their
    // failures are not the caller's.
    const bool has_caller = next.project_id == requested_id;
    // A project with a caller is tried in spite of pending writes, so that the caller gets the
    // actual error.
    if (!has_caller && !pending_writes_.empty()) {
      break;  // the database has just refused what an earlier run has left, and would refuse this one too
    }
    try {
      start_run(next, has_caller);
    } catch (const std::exception& error) {
      const bool can_wait = is_temporary(error);
      const std::exception_ptr failure = std::current_exception();
      // A project that only has to wait keeps its place in the queue; any other failure takes it
      // out.
      const std::exception_ptr reason = can_wait ? failure : retire(next.project_id, failure);
      if (has_caller) {
        refusal = reason;
      }
      if (can_wait) {
        break;
      }
    }
  }
  publish_queue();
  return refusal;
}

/// Starts a project's run. If the project can't run, a caller who waits for the result gets an exception. A project
/// that has waited in the queue gets a run that fails with the reason: nobody would look for it anywhere else.
void RunManager::start_run(const QueueEntry& entry, bool has_caller) {
  // For a project that is gone, the exception isn't turned into a failed run. It goes on to
  // `start_waiting_runs`, where `retire` drops the entry.
  Project project = services_.projects.get(entry.project_id);
  std::shared_ptr<const qv_sdk::Manifest> manifest;
  std::string refusal;
  try {
    manifest = manifest_for(project);
  } catch (const RunError& error) {
    if (has_caller) {
      throw;
    }
    // The run is made nevertheless, without a manifest but with this reason.
    refusal = error.what();
  }
  const std::string id = random_hex(RUN_ID_BYTES);
  // Goes through `pending_writes_` so that it can't overtake an earlier write about the same run,
  // and so that a locked database doesn't throw into the run. The id is copied, since the callback
  // outlives this method.
  const auto note_resumable = [this, id](bool resumable) {
    pending_writes_.push_back(
        {id, "whether it can be continued", [this, id, resumable] { history_.note_resumable(id, resumable); }});
    write_pending();
  };
  // `is_resumable` has to be asked before `begin` stores the new row: if the cache doesn't know
  // the project, the history would take the new run for the last one.
  const auto run =
      std::make_shared<Run>(Run::Options{.id = id,
                                         .project = std::move(project),
                                         .manifest = std::move(manifest),
                                         .settings = settings_,
                                         .resumed = entry.resume,
                                         .resumable = entry.resume && latest_.is_resumable(entry.project_id),
                                         .asked_by = entry.asked_by,
                                         .refusal = refusal},
                            services_, note_resumable);
  // Up to this line, neither the queue nor `live_` has changed. If it throws, the project can
  // simply wait on or be retired.
  history_.begin(run->status(), entry.trigger);  // from here on, nothing can fail
  // The run will change the project's items, so the stored counts are dropped now. `conclude` adds
  // the new ones.
  latest_.invalidate_counts(entry.project_id);
  if (!refusal.empty()) {
    note_refusal(entry.project_id, refusal);
  }
  // Has to happen before `supervise` is started, as `conclude` looks for the run in `live_` to
  // take it out.
  live_.push_back({run});
  queue_.mark_active(entry.project_id);
  LOG.of_run(id).info("project {} has begun a run", quote(run->project().name));
  runs_.start(supervise(run));
  services_.events.publish(RUN_BEGAN, run->status().to_dict());
  // One `tick` serves all runs. The exchange returns the old value, so it is started only if none
  // is active.
  if (!std::exchange(is_ticking_, true)) {
    background_.start(tick());
  }
}

/// Throws RunError if nothing can run the project. To be called when the project is next: a plug-in may be removed
/// while its project waits.
std::shared_ptr<const qv_sdk::Manifest> RunManager::manifest_for(const Project& project) const {
  const std::string name = quote(project.name);
  if (!project.plugin_id) {
    throw RunError(fmt::format("project {} has no plugin - nothing can run it", name));
  }
  // The plug-in is looked up at each start and not when the project is queued, and the first check
  // that fails gives the reason.
  const auto plugin = services_.plugins.find(*project.plugin_id);
  if (!plugin) {
    throw RunError(fmt::format("project {} is handled by a plugin that is not installed", name));
  }
  if (!plugin->compatible()) {
    throw RunError(fmt::format("plugin {} speaks another protocol version", plugin->manifest->display_name()));
  }
  if (!plugin->unmet.empty()) {
    throw RunError(plugins::missing_message(*plugin->manifest, plugin->unmet));
  }
  return plugin->manifest;
}

/// Takes a project out of the queue that can't have a run, and returns the RunError for its caller.
std::exception_ptr RunManager::retire(const std::string& project_id, const std::exception_ptr& refusal) {
  queue_.remove(project_id);
  std::optional<RunError> error;
  try {
    // Thrown again to sort it by type. A RunError passes on as it is, a missing project gets no
    // line in the journal, and anything else is shortened for the caller and logged in full.
    std::rethrow_exception(refusal);
  } catch (const RunError& known) {
    error = known;
  } catch (const UnknownProject& gone) {
    LOG.info("queued project {} is gone; nothing to write a refusal against", project_id);
    return std::make_exception_ptr(RunError(gone.what()));
  } catch (const std::exception&) {
    error = RunError(in_short(refusal));
    LOG.because(refusal).error("queued project {} blew up on launch", project_id);
  }
  note_refusal(project_id, error->what());
  return std::make_exception_ptr(*error);
}

void RunManager::note_refusal(const std::string& project_id, std::string_view reason) {
  LOG.info("queued project {} cannot run: {}", project_id, reason);
  // A refusal that can't be written is only logged. `start_run` calls this after the run's row is
  // stored, when an exception would leave a run that nobody supervises.
  try {
    history_.write_refusal(project_id, reason);
  } catch (const std::exception&) {
    LOG.because(std::current_exception()).error("could not write the refusal of {} to the journal", project_id);
  }
}

// The one end of every run.

awaitable<void> RunManager::supervise(const std::shared_ptr<Run>& run) {
  // The lambda holds a share of the run, which keeps it alive after `conclude` has taken it out of
  // `live_`.
  return loop::finally(run->execute(), [this, run]() -> awaitable<void> {
    conclude(*run, co_await count_after_run(services_.pool, services_.paths, run->project()));
    // Comes after `conclude`, so that the next project doesn't have to wait for the cover.
    co_await run->finish_cover();
  });
}

/// Nothing else may happen between these steps, and none of them may keep the later ones from happening: with a run
/// that never left, the project could never run again, and others would wait behind it for good.
void RunManager::conclude(Run& run, const std::optional<CountsAfterRun>& counts) {
  run.end(counts ? std::optional(counts->items) : std::nullopt);
  RunStatus ended = run.status();
  // Made before the lists are emptied below, so the event at the end still carries them, and only
  // the status that is kept goes without.
  JsonObject payload = ended.to_dict();
  // Progress would take more memory than all else that is kept of thousands of runs. To assign `{}` would only empty
  // it.
  ended.plugin_rows = JsonArray();
  ended.waiting = JsonArray();
  ended.in_flight = JsonArray();
  const auto final_status = std::make_shared<const RunStatus>(std::move(ended));
  const RunStatus& status = *final_status;
  log_end(status);
  // Here `status` finds the run once it has left `live_`.
  ended_.emplace(status.id, final_status);
  latest_.add(final_status);
  // The time is taken now and not when the write succeeds, so a write that is held up still stores
  // when the run ended.
  pending_writes_.push_back(
      {status.id, "its end", [this, final_status, now = iso_now()] { history_.finish(*final_status, now); }});
  // A write of its own: if it shared one with the run's end and failed, a retry would repeat the
  // part that had already succeeded.
  pending_writes_.push_back({status.id, "what it has fetched", [this, final_status] {
                               services_.lifetime.add(final_status->landed, final_status->bytes_done);
                             }});
  queue_holdings(status.id, status.project_id, counts);
  write_pending();
  // `run` stays valid, as `supervise` still holds it.
  std::erase_if(live_, [&](const LiveRun& each) { return each.run.get() == &run; });
  // When the core closes, the project keeps its entry, so that the saved queue can offer it after
  // the next start.
  if (!is_closing_) {
    queue_.remove(status.project_id);
    publish_queue();
  }
  // What has arrived since the last event is told now, however recent that was, and before the end
  // of the run.
  if (run.arrivals().has_unpublished()) {
    publish_arrivals(run);
  }
  services_.events.publish(RUN_ENDED, std::move(payload));
  // Comes last, when the run has given up its place and the project its entry.
  if (!is_closing_) {
    start_waiting_runs();
  }
}

/// Counts what a project holds whose last run was killed with the core: nobody has done so at the run's end.
awaitable<void> RunManager::count_after_kill(std::string run_id, Project project) {
  queue_holdings(run_id, project.id, co_await count_after_run(services_.pool, services_.paths, project));
  write_pending();
}

void RunManager::queue_holdings(const std::string& run_id, const std::string& project_id,
                                const std::optional<CountsAfterRun>& counts) {
  // If the counting has failed, the project keeps the numbers it had.
  if (counts) {
    pending_writes_.push_back({run_id, "what its project holds",
                               [this, project_id, holdings = counts->files] { note_files(project_id, holdings); }});
  }
}

/// Writes what is pending in order, so that the latest run has the last word. Stops at the first write that has to wait
/// for the disk or the database.
void RunManager::write_pending() {
  // A write is removed only when the loop goes on to the next. The `return` below skips that, so a
  // write that has to wait stays in front, and nothing overtakes it.
  for (; !pending_writes_.empty(); pending_writes_.pop_front()) {
    PendingWrite& next = pending_writes_.front();
    try {
      next.write();
    } catch (const std::exception& error) {
      if (is_temporary(error)) {
        // The warning is given once per write, not at each retry.
        if (!std::exchange(next.has_failed, true)) {
          LOG.of_run(next.run_id).warning("run {}: {} has to wait: {}", next.run_id, next.what, error.what());
        }
        return;
      }
      // An error that waiting won't cure is logged, and the loop moves on. Otherwise this write
      // would block all later ones for good.
      LOG.of_run(next.run_id)
          .because(std::current_exception())
          .error("run {}: {} could not be written", next.run_id, next.what);
    }
  }
}

awaitable<void> RunManager::shutdown() {
  // Set before the runs are asked to stop, so that their ends neither empty the queue nor start
  // other projects.
  is_closing_ = true;
  for (const LiveRun& each : live_) {
    each.run->request_stop();
  }
  // The runs get up to 30 seconds to stop by themselves before the closing below begins.
  co_await runs_.wait(loop::after(SHUTDOWN_TIMEOUT));
  // The order matters: the ends of runs add pending writes, so the runs are closed first. The
  // retries are stopped next, and then what is still pending is tried a last time.
  co_await loop::close_in_order({
      {"the runs", [this] { return loop::stop_background(runs_); }},
      {"the rhythms of the runs", [this] { return loop::stop_background(background_); }},
      {"the late writes", [this] { return retry_task_.stop(); }},
      {"the ends of runs",
       [this]() -> awaitable<void> {
         write_pending();
         co_return;
       }},
      {"the queue", [this] { return queue_.close(); }},
  });
}

// Looking at runs.

Run& RunManager::find_live(std::string_view run_id) const {
  const auto found =
      std::ranges::find(live_, run_id, [](const LiveRun& each) { return std::string_view(each.run->id()); });
  if (found == live_.end()) {
    throw UnknownRun(fmt::format("no live run {}", run_id));
  }
  return *found->run;
}

// Returns a share and not a reference, since a caller such as `recount` needs the run across a
// `co_await`, during which it may leave `live_`.
std::shared_ptr<Run> RunManager::run_of(std::string_view project_id) const {
  const auto found = std::ranges::find(live_, project_id,
                                       [](const LiveRun& each) { return std::string_view(each.run->project().id); });
  return found == live_.end() ? nullptr : found->run;
}

ProjectIds RunManager::running_projects() const {
  ProjectIds ids;
  for (const LiveRun& each : live_) {
    ids.insert(each.run->project().id);
  }
  return ids;
}

RunStatus RunManager::status(std::string_view run_id) const {
  for (const LiveRun& each : live_) {
    if (each.run->id() == run_id) {
      return each.run->status();
    }
  }
  // Only runs that have ended since the core's start are here. Older ones are unknown to this
  // method.
  const auto ended = ended_.find(std::string(run_id));
  if (ended == ended_.end()) {
    throw UnknownRun(fmt::format("no run {}", run_id));
  }
  return *ended->second;
}

RunStatus RunManager::stop(std::string_view run_id) {
  Run& run = find_live(run_id);
  // Only asks the run to stop. It ends later by way of `supervise`, so the status returned here
  // may not show the end yet.
  run.request_stop();
  return run.status();
}

bool RunManager::send_settings(std::string_view address, const qv_sdk::commands::SettingsChanged& change) {
  // The settings are sent only to the run whose address fits. Returns false if there is none, or
  // if `send` does.
  return std::ranges::any_of(live_, [&](const LiveRun& each) {
    return qv_sdk::messages::run_address(each.run->id()) == address && each.run->send(change);
  });
}

std::vector<RunStatus> RunManager::live() const {
  std::vector<RunStatus> runs;
  std::ranges::transform(live_, std::back_inserter(runs), [](const LiveRun& each) { return each.run->status(); });
  return runs;
}

awaitable<LatestRuns::ByProject> RunManager::for_projects(std::vector<std::string> project_ids) {
  LatestRuns::ByProject runs = co_await latest_.of(project_ids, running_projects());
  // Done after the wait, so that a run that has begun meanwhile is included. The state of a live
  // run replaces what is known of the last one.
  for (const std::string& id : project_ids) {
    if (const auto run = run_of(id)) {
      runs.insert_or_assign(id, std::make_shared<const RunStatus>(run->status()));
    }
  }
  co_return runs;
}

awaitable<std::optional<Counts>> RunManager::counts_of(const Project& project) {
  if (const auto run = run_of(project.id)) {
    // Counts belong to the plug-in that made them. If the project has been given another since,
    // they don't apply to it.
    co_return run->project().plugin_id == project.plugin_id ? run->counts() : std::nullopt;
  }
  const auto last = co_await latest_.with_checked_counts(project.id);
  co_return last && last->plugin_id == project.plugin_id ? last->counts : std::nullopt;
}

awaitable<void> RunManager::recount(std::string project_id) {
  write_pending();  // written later, the counts of an ended run would take the place of these
  if (const auto run = run_of(project_id)) {
    co_await run->recount();
    // The run may have ended during the wait, and another may have begun. Holding `run` keeps its
    // address from being used again, so equal pointers do mean the same run.
    if (run_of(project_id) == run) {
      co_return;  // at its end, its counts take the place of the last run's
    }
  }
  co_await latest_.recount(std::move(project_id));
}

void RunManager::note_files(const std::string& project_id, const Holdings& holdings) {
  // Counts can finish out of order, and their numbers tell which is newer: after number 7, one
  // with 5 is ignored.
  if (const auto latest = latest_holdings_.find(project_id);
      latest == latest_holdings_.end() || latest->second < holdings.number) {
    services_.projects.note_files(project_id, holdings.files, holdings.bytes);
    // Noted only after the write. If `note_files` throws because the database is locked, the retry
    // must not take its own number for one that is already written.
    latest_holdings_.insert_or_assign(project_id, holdings.number);
  }
}

void RunManager::forget(const std::string& project_id) {
  latest_.forget(project_id);
  latest_holdings_.erase(project_id);
}

// The events of runs and of the queue.

awaitable<void> RunManager::tick() {
  while (!live_.empty()) {
    co_await services_.clock.sleep(PROGRESS_EVERY);
    // An exception costs one round of progress and doesn't end the loop for the other runs.
    try {
      publish_progress();
    } catch (const std::exception&) {
      LOG.because(std::current_exception()).error("the progress of the runs could not be told");
    }
  }
  // There is no wait between the last look at `live_` and this line. So `start_run` can't add a
  // run in between and wrongly rely on this loop.
  is_ticking_ = false;
}

void RunManager::publish_progress() {
  for (LiveRun& each : live_) {
    // Has to come before the status is read, which would otherwise show the speed of the round
    // before.
    each.run->progress().refresh_speed();
    // A run whose status hasn't changed since its last event sends nothing.
    if (JsonObject status = each.run->status().to_dict(); status != each.published) {
      each.published = status;
      services_.events.publish(RUN_PROGRESS, std::move(status));
    }
  }
  const ClockSeconds now = services_.clock.monotonic();
  for (const LiveRun& each : live_) {
    const Arrivals& arrivals = each.run->arrivals();
    // The first arrivals of a run are told in the next round. After that, events are at least
    // `ARRIVALS_EVERY` apart, and what arrives in between is told together.
    if (arrivals.has_unpublished() &&
        (!arrivals.last_published() || now - *arrivals.last_published() >= ARRIVALS_EVERY)) {
      publish_arrivals(*each.run);
    }
  }
}

void RunManager::publish_arrivals(Run& run) {
  JsonObject payload{{"project_id", run.project().id}, {"run_id", run.id()}};
  payload.update(run.arrivals().take_payload(services_.clock.monotonic()));
  services_.events.publish(ITEMS_ARRIVED, std::move(payload));
}

std::vector<Event> RunManager::live_events() const {
  std::vector<Event> events;
  for (const RunStatus& run : live()) {
    // Both events carry the whole status, so one payload serves for the two.
    const JsonObject payload = run.to_dict();
    events.push_back({RUN_BEGAN, payload});
    events.push_back({RUN_PROGRESS, payload});
  }
  return events;
}

std::map<std::string, std::int64_t, std::less<>> RunManager::queued_positions() const {
  std::map<std::string, std::int64_t, std::less<>> positions;
  for (const QueueEntry& entry : queue_.waiting(running_projects())) {
    // The size is read before the entry is added, so positions start at 1.
    positions.emplace(entry.project_id, positions.size() + 1);
  }
  return positions;
}

JsonObject RunManager::queue_payload() const {
  const auto positions = queued_positions();
  // The entries include the running projects, which have no position. With A running and B and C
  // waiting, A is active, B gets 1 and C gets 2.
  return {{"queue", array_of(queue_.entries(), [&](const QueueEntry& entry) {
             const auto place = positions.find(entry.project_id);
             const bool is_waiting = place != positions.end();
             return JsonObject{{"project_id", entry.project_id},
                               {"active", !is_waiting},
                               {"position", is_waiting ? Json(place->second) : Json()}};
           })}};
}

void RunManager::publish_queue() {
  // Compares with what was last published, so callers may call this whenever the queue might have
  // changed.
  if (JsonObject queue = queue_payload(); queue != published_queue_) {
    published_queue_ = queue;
    services_.events.publish(QUEUE_CHANGED, std::move(queue));
  }
}

std::vector<Event> RunManager::queue_events() const {
  std::vector<Event> events;
  if (!queue_.empty()) {
    events.push_back({QUEUE_CHANGED, queue_payload()});
  }
  if (has_offer()) {
    events.push_back({QUEUE_OFFERED, offer_.payload()});
  }
  return events;
}

// The offer.

void RunManager::open_saved_queue() {
  std::vector<QueueEntry> entries;
  for (const SavedEntry& saved : read_saved(services_.paths.install_dir / QUEUE_FILE)) {
    try {
      const Project project = services_.projects.get(saved.project_id);
      // Only an entry that was active can have had a run cut off. One that merely waited says
      // nothing about the project's last run.
      const auto interrupted = saved.was_active ? history_.last_of(project.id) : std::nullopt;
      // Without a stored result the run never got to its end, so what its project holds is counted
      // now, in the background.
      if (interrupted && !interrupted->result) {
        background_.start(count_after_kill(interrupted->id, project));
      }
      // An interrupted run is continued only if its row says that it can be. Otherwise the entry
      // keeps what was saved for it.
      entries.push_back({.project_id = project.id,
                         .project_number = project.number,
                         .resume = interrupted ? interrupted->resumable.value_or(false) : saved.resume,
                         .trigger = "restore",
                         .was_active = saved.was_active});
    } catch (const UnknownProject&) {
      LOG.info("the saved queue mentions {}, which no longer exists", saved.project_id);
    }
  }
  queue_.clear();  // what is offered isn't offered twice
  retry_task_.start(services_.executor);
  offer_.make(std::move(entries));
}

std::int64_t RunManager::accept_restore() {
  // The predicate does the work: it queues each entry that was offered, and the count is that of
  // the entries that `add` took as new. Withdrawing the offer first means that accepting twice
  // doesn't restore it twice.
  const auto queued =
      std::ranges::count_if(offer_.withdraw(), [this](const QueueEntry& entry) { return queue_.add(entry); });
  start_waiting_runs();
  return queued;
}

}  // namespace qv_core::run
