/*
 * Carries one run of a project from its checks to its final status. `execute` prepares the
 * folders, the disk and the records, then lets a worker process fetch the files while this side
 * reads its frames, and cleans up afterwards. Records from the worker pass through
 * `record_queue_`, which hands what it has applied to `note_applied`; counts, progress, pictures
 * and removals follow from there. A stop sets `state_`, wakes those who wait for it and tells the
 * worker, while time limits cover a worker or a disk that doesn't react. How the run ended gathers
 * in `outcome_`, which `decide_outcome` completes.
 */
#include "qv_core/run/run.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <cmath>
#include <ranges>

#include "qv_core/disk_threads.hpp"
#include "qv_core/isotime.hpp"
#include "qv_core/plugins/requirements.hpp"
#include "qv_core/plugins/worker.hpp"
#include "qv_core/run/destination.hpp"
#include "qv_core/run/missing_files.hpp"
#include "qv_core/run/removal.hpp"
#include "qv_core/settings/checks.hpp"
#include "qv_core/sources.hpp"
#include "qv_core/thumbs/kinds.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/records.hpp"
#include "qv_sdk/requests.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/real.hpp"
#include "qv_sdk/transfer/ledger.hpp"

namespace qv_core::run {
namespace {

namespace commands = qv_sdk::commands;
namespace messages = qv_sdk::messages;
namespace requests = qv_sdk::requests;
namespace transfer = qv_sdk::transfer;
using namespace qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.run.manager");

/// How much longer than its worker a run lasts at most, to count the files that are missing. The next run counts them,
/// too.
constexpr RealSeconds MISSING_FILES_TIMEOUT{10.0};

/// Returns the time in the form that the records of files have.
std::string to_record_time(std::chrono::system_clock::time_point time) {
  // Rounds down: a start at 12.3459 s becomes 12.345, so the time on record doesn't lie after the
  // real one.
  return iso_to_the_millisecond(std::chrono::floor<std::chrono::milliseconds>(time));
}

/// Seconds as a person reads them: 300, and not 300.0.
Json in_seconds(RealSeconds time) {
  const double seconds = time.count();
  return seconds == std::floor(seconds) ? Json(static_cast<std::int64_t>(seconds)) : Json(seconds);
}

JsonObject transfer_settings(const RunSettings& settings) {
  // The binding has to name every member of `settings.transfer`, so a new member there stops the
  // build here until somebody decides whether the worker needs it. `overall` comes from outside
  // that struct.
  const auto& [connect_timeout, read_timeout, chunk_size, max_redirects, retry] = settings.transfer;
  return {{"connect_timeout", connect_timeout},
          {"read_timeout", read_timeout},
          {"chunk_size", chunk_size},
          {"max_redirects", max_redirects},
          {"attempts", retry.attempts},
          {"base_delay", retry.base_delay},
          {"factor", retry.factor},
          {"max_delay", retry.max_delay},
          {"jitter", retry.jitter},
          {"overall", settings.max_downloads}};
}

JsonObject rule_for_worker(const qv_sdk::HostDeclaration& rule) {
  // A rule that sets no number of connections sends an empty value, and not whatever `connections`
  // holds, so that the worker can tell the two cases apart.
  const Json connections = rule.has_connections ? Json(rule.connections) : Json();
  return {{"mask", rule.mask}, {"connections", connections}, {"min_interval", rule.min_interval}};
}

// Takes the default only if there is no limit at all. A limit that is there but isn't a whole
// number is refused, since a silent default would hide the mistake from the plug-in.
std::int64_t limit_in(const JsonObject& params, std::int64_t default_limit) {
  if (!params.contains("limit")) {
    return default_limit;
  }
  const auto limit = to_integer(params["limit"]);
  if (!limit) {
    throw RunError("limit must be a whole number, got " + repr(params["limit"]));
  }
  return *limit;
}

ItemQuery query_in(const JsonObject& params) {
  ItemQuery query{.keys = texts_in(params["keys"]),
                  .paths = texts_in(params["paths"]),
                  .cursor = optional_text(params["cursor"]).value_or(""),
                  .limit = limit_in(params, ItemQuery().limit),
                  .wants_versions = is_true(params["versions"])};
  // A request names at most one state, while the query takes a list. Without one, the list stays
  // as `ItemQuery` makes it.
  if (const auto state = optional_text(params["state"])) {
    query.states.push_back(*state);
  }
  return query;
}

}  // namespace

// Replaces the position but sums the files, so several batches can go out as one message: after
// add(40, 3) and add(45, 2), the payload has up_to 45 and added 5.
void Arrivals::add(std::int64_t up_to, std::size_t files) {
  up_to_ = up_to;
  added_ += static_cast<std::int64_t>(files);
}

JsonObject Arrivals::take_payload(ClockSeconds now) {
  // Taking the payload counts as publishing it: the position and the time are noted, and the sum
  // starts again at 0. A caller that drops the payload loses those files from the count.
  published_ = up_to_;
  last_published_ = now;
  return {{"up_to", up_to_}, {"added", std::exchange(added_, 0)}};
}

// The later members read `options_`, since `options` has been moved from by then; so `options_`
// must be declared before them. The callbacks hold `this`, which ties the run to its place in
// memory.
Run::Run(Options options, const RunServices& services, std::function<void(bool)> note_resumable)
    : options_(std::move(options)),
      services_(services),
      note_resumable_(std::move(note_resumable)),
      records_(services.pool, services.paths.project_dir(options_.project.id), options_.project.plugin_id.value_or(""),
               options_.project.destination, to_record_time(began_)),
      record_queue_(records_, std::bind_front(&Run::note_applied, this)),
      missing_files_check_(services.executor, "the look for missing files of run " + id()),
      installs_(services.executor, "the installs for run " + id()),
      name_lookups_(services.executor, "the lookups for run " + id()),
      progress_(services.clock),
      cover_(services, options_.project),
      audience_(std::make_shared<Audience>([this] { send_viewer_count(); })) {}

awaitable<void> Run::execute() {
  // A preparation that hangs, perhaps in a disk, mustn't keep a person from stopping the run.
  if (!co_await loop::with_limit(catch_failure(prepare()), until_stop_timeout())) {
    outcome_ = {RunResult::STOPPED};
  }
  // Set by a failure in `prepare` or by the stop above. No worker has been started then, so
  // `clean_up` is left out. `owners_` is still empty if the preparation ended before the disk was
  // looked up.
  if (outcome_) {
    if (owners_) {
      co_await owners_->close();  // the project may run again while this run still draws a cover
    }
    co_return;
  }
  missing_files_check_.start(report_missing_files());
  co_await loop::finally(catch_failure(run_worker()), [this]() -> awaitable<void> {
    co_await catch_failure(clean_up());
    // The count gets the shorter of its own timeout and what a stop allows, and is then cancelled,
    // so that a slow share can't hold the run.
    co_await loop::with_limit(missing_files_check_.wait(loop::after(MISSING_FILES_TIMEOUT)), until_stop_timeout());
    co_await loop::stop_background(missing_files_check_);
  });
}

awaitable<void> Run::catch_failure(awaitable<void> step) {
  try {
    co_await std::move(step);
  } catch (const std::exception&) {
    // A cancellation has to travel on. Taken for a failure, it would give the run an outcome and
    // let the caller carry on as if the step had merely gone wrong.
    loop::rethrow_cancellation();
    const std::exception_ptr failure = std::current_exception();
    LOG.of_run(id()).because(failure).error("run {} of project {} blew up", id(), project().id);
    const RunError error = to_run_error(failure);
    // This replaces an outcome that is already there: if `clean_up` throws after it has settled on
    // COMPLETED, the run still ends as FAILED.
    outcome_ = {RunResult::FAILED, error.key(), error.params()};
  }
}

awaitable<void> Run::prepare() {
  const auto find_unmet = [manifest = options_.manifest, settings = options_.project.settings.combined()] {
    const auto unmet = plugins::evaluate_for_project(*manifest, settings);
    return unmet.empty() ? std::string() : plugins::missing_message(*manifest, unmet);
  };
  // A refusal that came with the options wins, and the requirements aren't evaluated then. An
  // empty reason means that the run may go ahead.
  const std::string reason = options_.refusal.empty() ? co_await services_.pool.run(find_unmet) : options_.refusal;
  if (!reason.empty()) {
    throw RunError(reason, "run.refused", {{"reason", reason}});
  }
  const std::filesystem::path destination = options_.project.destination;
  // Runs on a thread of the disk and holds copies of all it needs. So it doesn't touch the run's
  // members, even if the run has given up waiting for it.
  const auto make_folders = [destination_disk = services_.projects.disk_of(project()), project_id = project().id,
                             paths = services_.paths, plugin_id = options_.manifest->id] {
    const bool is_new = make_destination(destination_disk, paths);
    const auto disk = Disk::of(destination_disk.destination(), project_id);
    if (destination_disk.is_away()) {  // it has gone meanwhile
      throw disk_away_error(destination_disk.destination());
    }
    return std::tuple(is_new, disk, paths.home_dir(plugin_id));
  };
  loop::ThreadPool* const threads = co_await services_.disks.wait_for(destination, options_.settings.silence_timeout);
  const auto [is_new, found, home_dir] = co_await threads->run(make_folders);
  // If no disk was found, an empty one stands in for the records and the owners, and `note_mount`
  // is left out below, so that the project doesn't remember an empty mount.
  const Disk disk = found.value_or(Disk());
  home_dir_ = home_dir;
  records_.set_destination_disk(*threads, disk.mount);
  co_await services_.projects.follow_links();
  // From here on, `owners_` has a value. Whatever ends the run later has to close it, as `execute`
  // and `clean_up` do.
  owners_.emplace(
      Owners::Services{services_.paths, services_.pool, services_.disks, services_.projects, services_.reservations},
      project(), disk, *threads);
  owners_->begin_run();
  if (is_new) {
    services_.projects.note_destination_created(project().id);
  }
  if (found) {
    services_.projects.note_mount(project().id, disk.mount);
  }
  shows_videos_ = co_await services_.thumbs.video_supported();
  // One call does all of this before the worker starts, so the first counts already show the
  // reconciled records, and no record of this run can be mistaken for one that an earlier run has
  // left.
  note_counts(co_await records_.with([limit = options_.settings.journal_limit](ProjectRegistry& records) {
    records.journal().trim(limit);
    if (const auto [stranded, forgotten] = records.reconcile(); stranded > 0) {
      records.journal().write("run.reconciled", {{"stranded", stranded}, {"forgotten", forgotten}}, "core");
    }
    return records.snapshot();
  }));
  co_await remove_leftovers();
}

/// Removes what the person has thrown away in an earlier run, if that was cut off before it could say that the file had
/// come, or was coming.
awaitable<void> Run::remove_leftovers() {
  const auto state_dir = commands::state_dir_of(services_.paths.project_dir(project().id), options_.manifest->id);
  // The records decide first which traces matter. Only then does `find_paths` look into the
  // destination, on the threads of its disk, where a slow disk doesn't hold up the records.
  const auto find = [state_dir](const ProjectRegistry& records) {
    transfer::Traces unwanted;
    for (const auto& [key, trace] : transfer::traces_in(state_dir).value_or(transfer::Traces())) {
      if (records.is_discarded(key)) {
        unwanted.set(key, trace);
      }
    }
    return unwanted;
  };
  transfer::Traces traces = co_await records_.with(find);
  // The usual case: it spares the run a lock on the folder and a visit to the disk.
  if (traces.empty()) {
    co_return;
  }
  const auto find_paths = [destination = project().destination, traces = std::move(traces)] {
    std::vector<std::string> paths;
    for (const auto& [key, trace] : traces) {
      // An empty result means that there is nothing to remove or that the look failed, which has
      // been logged. One bad path thus doesn't keep the others from being removed.
      if (auto name = try_leftover_of(destination, key, trace)) {
        paths.push_back(*std::move(name));
      }
    }
    return paths;
  };
  co_await remove_unwanted(co_await owners_->threads().run(find_paths));
}

/// Happens beside the worker: a share takes its time for thousands of folders.
awaitable<void> Run::report_missing_files() {
  const auto count = [project_dir = services_.paths.project_dir(project().id), plugin_id = options_.manifest->id,
                      destination = project().destination, names = owners_->disk().names,
                      began = to_record_time(began_)] {
    // Opens the database for itself rather than going through `records_`: a count that takes long
    // would otherwise hold up the records that the worker sends meanwhile.
    storage::Database project_db = storage::open_project_db(project_dir);
    return count_missing_files(project_db, plugin_id, destination, names, began);
  };
  if (const std::int64_t missing = co_await services_.disks.run(project().destination, count); missing > 0) {
    co_await write_line("run.files_missing", {{"count", missing}}, "core");
  }
}

awaitable<void> Run::run_worker() {
  session_ =
      co_await loop::with_limit(plugins::open_worker(*options_.manifest, messages::run_address(id()), services_.engines,
                                                     {.log_sink = ipc::worker_sink(id()), .pool = &services_.pool}),
                                until_stop_timeout());
  // Without a session, the time after a stop ran out while the worker was opening. With one, a
  // stop may have come before `session_` was set and so reached no worker; it must not be told to
  // start now.
  if (!session_ || state_ == RunState::STOPPING) {
    co_return;
  }
  state_ = RunState::RUNNING;
  session_->send_unless_gone(start_command());
  // Viewers may have come before there was a worker, and `send_if_possible` dropped their number
  // then. So the worker gets the current one right after its start.
  send_viewer_count();
  co_await loop::finally(
      loop::race(loop::race(read_frames(), record_queue_.write()), loop::race(enforce_stop(), watch_disk())),
      [this]() -> awaitable<void> {
        // Both kinds of tasks answer through `session_`, so they must be gone before `clean_up`
        // takes it away.
        co_await loop::stop_background(name_lookups_);
        co_await loop::stop_background(installs_);
      });
}

commands::Start Run::start_command() const {
  const Project& project = options_.project;
  const auto project_dir = services_.paths.project_dir(project.id);
  return {.run_id = id(),
          .project_dir = project_dir,
          .state_dir = commands::state_dir_of(project_dir, options_.manifest->id),
          .destination_root = project.destination,
          .sources = project.sources,
          .settings = settings::with_full_paths(project.settings.combined(), options_.manifest->settings_fields()),
          .section_settings =
              object_of(project.section_settings, [](const auto&, const auto& answers) { return answers.combined(); }),
          .transfer = transfer_settings(options_.settings),
          .hosts = array_of(options_.manifest->hosts, rule_for_worker),
          .resume = options_.resumed,
          .home_dir = home_dir_,
          .catalog_dir = services_.paths.catalog_dir(options_.manifest->id)};
}

awaitable<void> Run::until_stop_timeout() {
  // The time counts from the stop or from this call, whichever comes later. A step that begins
  // after the stop therefore still gets the full STOP_TIMEOUT.
  co_await stopping_.wait([this] { return state_ == RunState::STOPPING; });
  co_await loop::sleep(ipc::STOP_TIMEOUT);
}

/// Ends a worker by force if it ignores a stop. What it has said before is still read and written, unless that hangs
/// too.
awaitable<void> Run::enforce_stop() {
  co_await until_stop_timeout();
  ipc::ChildProcess& process = session_->worker().process;
  if (!process.poll()) {
    LOG.of_run(id()).warning("run {}: the worker was still there {}s after a stop; ending it", id(),
                             write_real(ipc::STOP_TIMEOUT.count()));
    co_await force_kill_process(process);
  }
  // Returning ends the race in `run_worker`. So once the process is gone, this waits a little
  // longer for `read_frames` to take in the rest. If even force hasn't ended the process, it
  // doesn't wait.
  if (process.poll()) {
    co_await loop::sleep(ipc::STOP_TIMEOUT);
  }
}

/// Never returns. Throws DiskTimeout once the destination's disk has been silent for as long as a worker may be, since
/// others may wait for the run's place.
awaitable<void> Run::watch_disk() {
  const std::filesystem::path& destination = project().destination;
  co_await services_.disks.until_timeout(destination, options_.settings.silence_timeout);
  throw DiskTimeout(destination);
}

/// Catches, awaits and rethrows by hand, since the cleanup of a `loop::finally` couldn't be cancelled: `until_written`
/// never returns once a write has failed, so the run would never end. Here, the failure of `RecordQueue::write` cancels
/// it (`run_worker`).
awaitable<void> Run::read_frames() {
  const RealSeconds timeout = options_.settings.silence_timeout;
  const auto current_timeout = [&] {  // a worker that waits for a recipe says nothing until its call times out
    return installs_.done() ? timeout : timeout + qv_sdk::DEFAULT_RPC_TIMEOUT;
  };
  // C++ allows no `co_await` inside a catch block, so the exception is carried out of it and
  // looked at after the wait.
  std::exception_ptr failure;
  try {
    // The timeout is worked out anew for each frame, so an install that starts or ends changes how
    // long the next wait may last. An empty frame means that the worker's messages are over.
    while (std::optional<qv_sdk::Message> frame = co_await session_->receive(current_timeout())) {
      co_await handle(*std::move(frame));
    }
  } catch (const std::exception&) {
    failure = std::current_exception();
  }
  co_await record_queue_.until_written();  // what came before the failure is kept
  try {
    // Without a failure, `decide_outcome` judges later by what the worker has reported. A failure
    // other than silence isn't caught below and goes up to `catch_failure`.
    if (failure) {
      std::rethrow_exception(failure);
    }
    co_return;
  } catch (const ipc::WorkerSilent&) {
    outcome_ = {RunResult::FAILED, "run.worker_silent", JsonObject{{"seconds", in_seconds(timeout)}}};
  }
  co_await write_line(*outcome_->error_key, *outcome_->error_params, "core");
}

awaitable<void> Run::handle(qv_sdk::Message frame) {
  // A frame that can't be read is skipped, and the run goes on.
  const auto kind = messages::known_class(frame);
  if (!kind) {
    LOG.of_run(id()).warning("run {}: unreadable frame from the worker", id());
    co_return;
  }
  if (*kind == messages::RPC && frame["method"] == Json(requests::ITEMS_RESERVE_NAME)) {
    name_lookups_.start(
        serve_once_written(ipc::Rpc::read(std::move(frame))));  // there may be one for each of many small files
    co_return;
  }
  if (*kind != messages::STATE) {
    co_await record_queue_.until_written();  // all other frames may depend on the records before them
  }
  switch (*kind) {
    case messages::STATE:
      co_await record_queue_.add(or_empty<JsonArray>(frame.move_out("records")));
      break;
    case messages::PROGRESS:
      progress_.update(std::move(frame));
      break;
    case messages::LOG:
      co_await write_line(to_text(frame["key"]), or_empty<JsonObject>(frame["params"]),
                          optional_text(frame["category"]));
      break;
    case messages::RPC:
      // Other requests are served in line: no further frame is read until they are answered, which
      // keeps their order.
      if (ipc::Rpc request = ipc::Rpc::read(std::move(frame)); request.method == requests::CATALOG_INSTALL) {
        installs_.start(serve(std::move(request)));  // it waits for the network, and the worker has more to say
      } else {
        co_await serve(std::move(request));
      }
      break;
    case messages::RELAY:
      if (auto* const payload = frame["payload"].get_if<JsonObject>()) {
        audience_->send(*payload);
      }
      break;
    case messages::CONTROL:  // only the core gives orders
      break;
  }
}

awaitable<void> Run::note_applied(Applied applied) {
  // An ended file gives up its reservation only now that its record is applied. `remove_files`
  // asks for both the reservations and the records of others, so it finds the file in one of them.
  for (const std::string& key : applied.ended) {
    progress_.note_ended(key);
    owners_->release(key);
  }
  note_counts(applied.snapshot);
  for (const LandedFile& file : applied.landed) {
    progress_.note_landed(file.size);
  }
  if (!applied.landed.empty()) {
    // The number of files is taken before the next line moves the list away.
    arrivals_.add(applied.snapshot.latest_landed, applied.landed.size());
    submit_pictures(std::move(applied.landed));
  }
  // The first condition asks whether the worker has said anything, the second whether that is new.
  // So the callback hears of changes only, and a batch without a word on it leaves the old answer.
  if (applied.resumable && applied.resumable != resumable_) {
    resumable_ = applied.resumable;
    note_resumable_(*resumable_);
  }
  if (applied.outcome) {
    note_outcome(*applied.outcome);
  }
  if (!applied.unwanted.empty()) {
    co_await remove_unwanted(std::move(applied.unwanted));
  }
}

/// Removes what has landed though the person had thrown it away while it came, unless another item has the file, too.
awaitable<void> Run::remove_unwanted(std::vector<std::string> paths) {
  try {
    // `remove_files` requires this lock. It is held until the end of the block, which covers both
    // the look at the records and the removal.
    const FileReservations::FolderLock lock = co_await owners_->lock_folder();
    const auto shared = std::make_shared<const std::vector<std::string>>(std::move(paths));
    const auto find = [shared, names = owners_->disk().names](ProjectRegistry& records) {
      return records.paths_on_record(*shared, names);
    };
    // `remove_files` spares what other projects have, but not what other items of this one have;
    // those paths come from `paths_on_record`. Without a state, it doesn't compare times, so files
    // go even if they have changed.
    co_await remove_files(*owners_, {.paths = shared, .paths_to_keep = co_await records_.with(find)});
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.of_run(id()).because(std::current_exception()).warning("run {}: a file that was thrown away stays", id());
  }
}

void Run::note_counts(const CountsSnapshot& snapshot) {
  // Snapshots come from several tasks and may arrive out of order. Once number 8 is noted, a late
  // number 7 is dropped, so the counts don't jump back.
  if (snapshot.number > snapshot_number_) {
    snapshot_number_ = snapshot.number;
    counts_ = snapshot.counts;
  }
}

void Run::submit_pictures(std::vector<LandedFile> files) {
  // Counts all files that have landed, pictures or not: of three files with one that can't be
  // rendered, 3 are noted here and two are submitted below.
  services_.thumbs.note_landed(files.size());
  std::vector<thumbs::Backlog::File> pictures;
  for (LandedFile& file : files) {
    if (thumbs::can_render(file.path, shows_videos_)) {
      // The cover gets its copies first, since the next line moves the key and the path out of the
      // file.
      cover_.offer(file.key, file.path);
      pictures.push_back({cover_.thumb_project(), std::move(file.key), std::move(file.path)});
    }
  }
  services_.thumbs.submit(std::move(pictures));
}

void Run::note_outcome(const JsonObject& outcome) {
  // Set even if the result below is unknown. `decide_outcome` needs it to tell a worker that has
  // reported from one that just vanished.
  has_reported_ = true;
  const auto result = member_of<qv_sdk::Result>(to_text(outcome["result"]));
  if (result && result != qv_sdk::Result::FAILED) {
    // The two enums are matched by their text. Each result except FAILED must therefore have a
    // namesake in `RunResult`, or this would dereference an empty optional.
    outcome_ = {*member_of<RunResult>(text_of(*result))};
  } else if (result) {
    const auto* const params = outcome["params"].get_if<JsonObject>();
    outcome_ = {RunResult::FAILED, optional_text(outcome["error_key"]),
                params == nullptr ? std::nullopt : std::optional(*params)};
  }
}

awaitable<void> Run::write_line(std::string key, JsonObject params, std::optional<std::string> category) {
  // This isn't a coroutine itself. It moves its parameters into the function for `records_`, so
  // they don't end with this call, before the returned task is awaited.
  return records_.with([key = std::move(key), params = std::move(params), category = std::move(category)](
                           ProjectRegistry& records) { records.journal().write(key, params, category); });
}

awaitable<void> Run::serve(ipc::Rpc request) {
  const ipc::RpcHandler handler = std::bind_front(&Run::answer, this);
  co_await ipc::answer_request(*session_, std::move(request), handler);
}

awaitable<void> Run::serve_once_written(ipc::Rpc request) {
  // `handle` starts this before its own wait for the records, so the wait happens here. Reading
  // can go on meanwhile, and the lookup still sees the records that came before it.
  co_await record_queue_.until_written();
  co_await serve(std::move(request));
}

// Answers what concerns this run's items and project, and leaves every other method to
// `common_methods`. Exceptions, such as the RunError for a bad limit, go up to `answer_request`.
awaitable<Json> Run::answer(std::string method, JsonObject params) {
  if (method == requests::ITEMS_QUERY) {
    co_return co_await records_.with(
        [query = query_in(params)](ProjectRegistry& records) { return records.query(query); });
  }
  if (method == requests::ITEMS_SKIP) {
    co_return co_await records_.with(
        [cursor = optional_text(params["cursor"]).value_or(""),
         limit = limit_in(params, 1000)](ProjectRegistry& records) { return records.skip_list(cursor, limit); });
  }
  if (method == requests::ITEMS_RESERVE_NAME) {
    const auto ownership =
        co_await owners_->reserve_name(qv_sdk::transfer::NameRequest::from_json(std::move(params)), records_);
    co_return ownership.to_json();
  }
  if (method == requests::PROJECT_DESTINATION) {
    co_return owners_->destination_facts().to_json();
  }
  if (method == requests::PROJECT_DESCRIBE) {
    co_return services_.projects.describe_if_unset(options_.project.id, text_or_empty(params["description"]));
  }
  if (method == requests::ITEMS_CANCEL) {
    co_return co_await cancel_items(texts_in(params["keys"]));
  }
  if (method == requests::ITEMS_DELETE) {
    throw RunError("items.delete is not available in this version");
  }
  co_return co_await services_.common_methods.answer(std::move(method), std::move(params), session_->address(),
                                                     messages::plugin_address(options_.manifest->id));
}

awaitable<Json> Run::cancel_items(std::vector<std::string> keys) {
  // Cancelling and counting share one call, so the snapshot includes what was cancelled.
  auto [outcomes, snapshot] = co_await records_.with([keys = std::move(keys)](ProjectRegistry& records) {
    JsonObject each = records.cancel(keys);
    return std::pair(std::move(each), records.snapshot());
  });
  note_counts(snapshot);
  // A structured binding isn't moved implicitly on return, so without the `std::move` the whole
  // object would be copied.
  co_return std::move(outcomes);
}

awaitable<void> Run::clean_up() {
  services_.common_methods.forget(messages::run_address(id()));
  // Emptied before the worker is closed: a stop, a relay or a viewer count that comes during the
  // wait finds no session, and isn't sent to one that is closing.
  if (auto session = std::exchange(session_, std::nullopt)) {
    try {
      co_await session->close();
    } catch (const std::exception&) {
      LOG.of_run(id()).because(std::current_exception()).warning("run {}: its worker left something behind", id());
    }
  }
  // Comes after the close and before `tidy_up`, which needs the result. It leaves `outcome_` set
  // in every case, so it may be dereferenced below.
  decide_outcome();
  const auto tidy_up = [run_id = id(),
                        is_complete = outcome_->result == RunResult::COMPLETED](ProjectRegistry& records) {
    records.warn_of_missing_groups(run_id);
    // After a run that hasn't completed, items in flight are released. After a completed one,
    // those still unresolved are given up, and their number goes into the journal.
    if (!is_complete) {
      records.release_in_flight();
    } else if (const std::int64_t left = records.give_up_on_unresolved(); left > 0) {
      records.journal().write("run.unresolved", {{"count", left}}, "run");
    }
    return records.snapshot();
  };
  // The owners and the records are closed even if tidying up fails.
  note_counts(co_await loop::finally(records_.with(tidy_up), [this]() -> awaitable<void> {
    co_await owners_->close();
    co_await records_.close();
  }));
}

void Run::decide_outcome() {
  // A stop overrides a completion but not a failure: COMPLETED while stopping becomes STOPPED,
  // whereas FAILED stays with its error. Without a stop, a missing outcome means COMPLETED if the
  // worker has reported, and CRASHED if not.
  if (state_ == RunState::STOPPING && (!outcome_ || outcome_->result == RunResult::COMPLETED)) {
    outcome_ = {RunResult::STOPPED};
  } else if (!outcome_ && has_reported_) {
    outcome_ = {RunResult::COMPLETED};
  } else if (!outcome_) {
    outcome_ = {RunResult::CRASHED, "run.worker_crashed"};
  }
}

/// As long as its worker hasn't said, a run that continues another leaves what that one has left. So it can be
/// continued, too, unless it has completed.
std::optional<bool> Run::resumable() const {
  const bool is_complete = outcome_ && outcome_->result == RunResult::COMPLETED;
  // `!resumable_` asks whether the worker has said nothing yet, and not whether it said no. Once
  // it has said no, the result is false, even if the earlier run could be continued.
  const bool is_inherited = !resumable_ && options_.resumable && !is_complete;
  return is_inherited ? true : resumable_;
}

void Run::request_stop() {
  if (state_ == RunState::STOPPING || state_ == RunState::FINISHED) {
    return;
  }
  // Has to precede the notification, since `until_stop_timeout` checks the state when it wakes. If
  // there is no worker yet, `run_worker` sees the state later.
  state_ = RunState::STOPPING;
  records_.limit_waiting();
  stopping_.notify();
  send_if_possible(commands::Stop());
}

/// Sends a command if there is a worker. If that has stopped reading and takes nothing more, only logs a warning: the
/// caller needn't fail, since a worker that misses a stop is ended by force.
void Run::send_if_possible(const auto& command) {
  try {
    if (session_) {
      session_->send_unless_gone(command);
    }
  } catch (const std::system_error& error) {
    LOG.of_run(id()).warning("run {}: the worker could not be told to {}: {}", id(), command.ACTION, error.what());
  }
}

awaitable<void> Run::recount() {
  note_counts(co_await records_.with([](ProjectRegistry& records) { return records.recount(); }));
}

void Run::end(const std::optional<CountsSnapshot>& final_counts) {
  if (final_counts) {
    note_counts(*final_counts);
    // Nothing is under way in a run that has ended, so files that were active count as pending.
    counts_ = counts_->active_as_pending();
  } else {
    // Without final counts, the last ones may be out of date, so the status shows none.
    counts_.reset();
  }
  state_ = RunState::FINISHED;
  audience_->end();
}

RunStatus Run::status() const {
  RunStatus status{.id = id(),
                   .project_id = options_.project.id,
                   .project_name = options_.project.name,
                   .plugin_id = options_.project.plugin_id,
                   .state = state_,
                   .resumed = options_.resumed,
                   .started_at = write_iso_date(std::chrono::floor<std::chrono::seconds>(began_)),
                   .asked_by = options_.asked_by,
                   .resumable = resumable(),
                   .counts = counts_};
  if (outcome_) {
    status.result = outcome_->result;
    status.error_key = outcome_->error_key;
    if (outcome_->error_params) {
      // Only the copy in the status has its logins hidden; `outcome_` keeps the parameters as they
      // came.
      status.error_params = hide_logins(*outcome_->error_params);
    }
  }
  progress_.describe(status);
  return status;
}

// Returns whether there was a worker to tell. Unlike `send_if_possible`, it lets a failed send
// through to the caller.
bool Run::send(const commands::SettingsChanged& change) {
  if (session_) {
    session_->send_unless_gone(change);
  }
  return session_.has_value();
}

void Run::relay(JsonObject payload) {
  try {
    if (session_) {
      session_->send_unless_gone(commands::Relay{std::move(payload)});
    }
  } catch (const std::system_error&) {
    // `std::system_error` derives from `std::runtime_error`, so its clause must stand first, or
    // the one below would catch this case, too.
    throw RunError(fmt::format("the worker of run {} takes nothing more", id()));
  } catch (const std::runtime_error& refusal) {  // half a character in it, or too large for a message
    throw RunError(refusal.what());
  }
}

void Run::send_viewer_count() { send_if_possible(commands::Viewers{static_cast<std::int64_t>(audience_->size())}); }

}  // namespace qv_core::run
