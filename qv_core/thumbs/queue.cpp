/*
 * Makes thumbnails with a few workers, then stores and reports them. Files that land pass through
 * `submitted_` into `backlog_`, while `make_now` puts jobs into `urgent_`, which is served first.
 * `next_job` moves either kind into `running_`, and `work` takes it through rendering, storing and
 * reporting. The lists and flags have no lock and can change at any `co_await`, so decisions are
 * checked again after one. While many files land, `limit_background` slows down the backlog. After
 * `close`, submitted files are ignored and requests end without a result.
 */
#include "qv_core/thumbs/queue.hpp"

#include <algorithm>
#include <iterator>
#include <thread>
#include <utility>

#include "qv_core/disk_threads.hpp"
#include "qv_core/ipc/child_process.hpp"
#include "qv_core/thumbs/kinds.hpp"
#include "qv_core/thumbs/videos.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::thumbs {
namespace {

namespace fs = std::filesystem;

constexpr qv_sdk::Logger LOG("qv_core.thumbs.queue");

/// How many thumbnails are made at once that nobody waits for.
std::size_t max_background_jobs() {
  // Half the hardware threads, from 1 to 4: 6 threads give 3, and 16 give 4. An unknown count is
  // reported as 0 and gives 1.
  static const std::size_t count = std::clamp(std::thread::hardware_concurrency() / 2, 1U, 4U);
  return count;
}

Rendered to_rendered(std::optional<pictures::DrawnPicture> drawn) {
  return drawn ? Rendered{std::move(drawn->webp),
                          {.has_picture = true, .width = drawn->size.width, .height = drawn->size.height}}
               : Rendered();
}

}  // namespace

ThumbQueue::ThumbQueue(Services services)
    : services_(std::move(services)),
      workers_(services_.executor, "the making of thumbnails"),
      background_tasks_(services_.executor, "the outcomes and the pace of thumbnails") {}

awaitable<bool> ThumbQueue::video_supported() { co_return (co_await services_.video_tools()).has_value(); }

awaitable<bool> ThumbQueue::can_make(fs::path file) {
  // The programs for videos are looked up only if the name is that of a video.
  co_return can_render(file, is_video(file) && co_await video_supported());
}

void ThumbQueue::submit(std::vector<Backlog::File> files) {
  if (files.empty() || is_closed_) {
    return;
  }
  // Only the first submission of a batch starts the task; later ones join the files that it will
  // enqueue.
  if (submitted_.empty()) {
    background_tasks_.start(enqueue_soon());
  }
  std::ranges::move(files, std::back_inserter(submitted_));
}

/// Waits for the next iteration of the loop, so that the run which submits the files has its next records written
/// first.
awaitable<void> ThumbQueue::enqueue_soon() {
  co_await loop::yield();
  enqueue();
  start_workers();
}

void ThumbQueue::enqueue() {
  // The list is emptied before the loop, so `enqueue` can be called early by other methods, and
  // the scheduled call then finds nothing left.
  for (Backlog::File& file : std::exchange(submitted_, {})) {
    add_waiting(std::move(file));
  }
}

void ThumbQueue::add_waiting(Backlog::File file) {
  const fs::path& project_dir = file.project->project_dir;
  // A file that lands anew gets a fresh set of tries.
  kills_.erase({project_dir, file.key});
  const auto urgent_job =
      std::ranges::find_if(urgent_, [&](const auto& job) { return job->is_for(project_dir, file.key); });
  if (urgent_job != urgent_.end()) {
    (*urgent_job)->request = file.project->request_for(file.key, file.path);  // the file may have another name by now
  } else if (backlog_.size() < MAX_WAITING || backlog_.has(project_dir, file.key)) {
    // When the backlog is full, new files are left out, but one that already waits can still be
    // updated.
    backlog_.add(std::move(file));
  }
}

awaitable<std::optional<Rendered>> ThumbQueue::make_now(ThumbRequest request) {
  const std::shared_ptr<Job> job = find_or_add_urgent(std::move(request));
  // Several callers may wait for the same job. Each holds a reference, so the result outlives the
  // job's place in the lists. It is empty if the job was dropped or may be tried again.
  co_await job->done.wait([&] { return job->is_done; });
  co_return job->result;
}

std::shared_ptr<ThumbQueue::Job> ThumbQueue::find_or_add_urgent(ThumbRequest request) {
  // Files submitted a moment ago must be in the backlog before the checks below, or a newer
  // version would go unnoticed.
  enqueue();
  const auto is_same = [&](const auto& job) { return job->is_for(request.project_dir, request.key); };
  const auto waiting_job = std::ranges::find_if(urgent_, is_same);
  if (waiting_job != urgent_.end()) {
    (*waiting_job)->request = std::move(request);
    // The latest request goes first. Splicing moves the same job object, so those who already wait
    // for it keep their result.
    urgent_.splice(urgent_.begin(), urgent_, waiting_job);
    return urgent_.front();
  }
  // The source is compared too, since a job under way still reads from the path that it started
  // with.
  const auto running_job = std::ranges::find_if(
      running_, [&](const auto& job) { return is_same(job) && job->request.source == request.source; });
  // If the file is in the backlog again, the job under way is for an older version of it.
  if (running_job != running_.end() && !backlog_.has(request.project_dir, request.key)) {
    (*running_job)->is_awaited = true;
    return *running_job;
  }
  const auto job = std::make_shared<Job>();
  job->request = std::move(request);
  job->is_urgent = true;
  job->is_awaited = true;
  // The job is finished without a result, so the caller doesn't wait for workers that will never
  // come.
  if (is_closed_) {
    finish(*job);
    return job;
  }
  // Without this, the same file would be made a second time from the backlog.
  backlog_.remove(job->request.project_dir, job->request.key);
  urgent_.push_front(job);
  start_workers();
  return job;
}

void ThumbQueue::note_landed(std::size_t files) {
  landed_ += files;
  if (files > 0 && !std::exchange(is_watching_, true)) {
    background_tasks_.start(limit_background());
  }
}

/// Runs for as long as files land. In the first interval, it assumes that many do.
awaitable<void> ThumbQueue::limit_background() {
  // The count fades by half after each interval. If 8 files land and no more follow, the first
  // intervals compare 8, 4 and 2 with the threshold, so a burst slows the backlog for a while and
  // is then forgotten.
  for (are_many_landing_ = true; landed_ > 0; landed_ /= 2) {
    // Even while many files land, the backlog may start one job in each interval, so it doesn't
    // stand still.
    may_make_one_ = true;
    start_workers();
    co_await services_.clock.sleep(BACKGROUND_INTERVAL);
    are_many_landing_ = landed_ > MAX_LANDED_FOR_BACKGROUND;
  }
  is_watching_ = false;
  start_workers();
}

/// Starts workers while there is work for them. One more than `max_background_jobs` may run, for what is urgent.
void ThumbQueue::start_workers() {
  // With a maximum of 2, a third worker can start, because the size is compared before it is
  // added. `has_work` keeps that extra one away from the backlog.
  while (workers_.size() <= max_background_jobs() && has_work() && workers_.start(work())) {
  }
}

bool ThumbQueue::has_work() const {
  const auto in_background = std::ranges::count(running_, false, &Job::is_urgent);
  return !urgent_.empty() || (!backlog_.empty() && (may_make_one_ || !are_many_landing_) &&
                              std::cmp_less(in_background, max_background_jobs()));
}

bool ThumbQueue::is_waiting(const ThumbRequest& request) const {
  return backlog_.has(request.project_dir, request.key) ||
         std::ranges::any_of(urgent_, [&](const auto& job) { return job->is_for(request.project_dir, request.key); });
}

std::shared_ptr<ThumbQueue::Job> ThumbQueue::next_job() {
  // Another worker may have taken the job since this one was started. A null result ends the
  // worker.
  if (!has_work()) {
    return nullptr;
  }
  if (!urgent_.empty()) {
    running_.splice(running_.end(), urgent_, urgent_.begin());
  } else {
    running_.push_back(std::make_shared<Job>());
    running_.back()->request = backlog_.pop();
    // This uses up the permission of the current interval.
    may_make_one_ = false;
  }
  return running_.back();
}

void ThumbQueue::finish(Job& job) {
  // The flag must be set before the waiting tasks test it. A running job that is dropped gets here
  // twice, which does no harm.
  job.is_done = true;
  job.done.notify();
}

awaitable<void> ThumbQueue::work() {
  while (const std::shared_ptr<Job> job = next_job()) {
    co_await make(job);
    // While it is in this list, the job takes up a background place in `has_work`, and
    // `find_or_add_urgent` could still attach callers to it.
    running_.remove(job);
    finish(*job);
  }
}

awaitable<void> ThumbQueue::make(std::shared_ptr<Job> job) {
  const ThumbRequest request = job->request;
  if (is_given_up(request)) {
    // An empty `Rendered` is an answer, namely that there is no picture, whereas an empty optional
    // means that no outcome is known.
    job->result = Rendered();
    co_return;
  }
  // A handler can't contain `co_await`, so the failure is kept here and dealt with after the
  // block.
  std::exception_ptr failure;
  bool has_crashed = false;
  try {
    // The result is empty if the disk's timeout comes before the end of the rendering.
    job->result = co_await loop::with_limit(render(request.source), services_.disks.until_timeout(request.source));
    if (!job->result) {
      throw DiskTimeout(request.source.parent_path());
    }
  } catch (const std::exception& error) {
    // A cancellation must pass through, or it would be logged and treated as a failed thumbnail.
    loop::rethrow_cancellation();
    failure = std::current_exception();
    has_crashed = dynamic_cast<const PictureCrashed*>(&error) != nullptr;
    if (dynamic_cast<const ipc::ProcessKilled*>(&error) != nullptr) {
      ++kills_[{request.project_dir, request.key}];
    }
  }
  if (failure) {
    // The file may have been thrown away, deleted or renamed meanwhile.
    if (job->is_dropped || !co_await file_exists(request.source)) {
      co_return;
    }
    LOG.because(failure).warning("thumbnail worker died on {}", request.key);
    if (has_crashed || is_given_up(request)) {
      // After a crash this answer is also reported below. After the last permitted kill, callers
      // get it too, but nothing is reported.
      job->result = Rendered();
    }
    if (!has_crashed) {
      co_return;  // the next try may succeed, or that after the core's next start
    }
  }
  // If it waits again, the file has landed anew, and this thumbnail is of an older version.
  if (!job->is_dropped && !is_waiting(request)) {
    co_await store_and_report(job);
  }
}

bool ThumbQueue::is_given_up(const ThumbRequest& request) const {
  const auto kills = kills_.find({request.project_dir, request.key});
  return kills != kills_.end() && kills->second >= MAX_KILLS;
}

awaitable<void> ThumbQueue::store_and_report(std::shared_ptr<Job> job) {
  const ThumbRequest& request = job->request;
  // A result without data has nothing to store, but its findings are still reported.
  if (job->result->data) {
    try {
      // The copied pointers keep the store and the job alive while the pool uses them.
      co_await services_.pool.run([store = store_, job] {
        store->write(job->request.project_dir, job->request.key, *job->result->data, job->is_dropped);
      });
    } catch (const std::exception&) {
      loop::rethrow_cancellation();
      LOG.because(std::current_exception()).warning("could not store a thumbnail for {}", request.key);
      // Without the stored thumbnail, its findings aren't reported either.
      co_return;
    }
  }
  if (job->is_awaited) {  // the waiting task may read the record at once
    co_await report(request, job->result->findings);
  } else {
    // Nobody waits for this one, so the worker can go on to the next job.
    background_tasks_.start(report(request, job->result->findings));
  }
}

awaitable<void> ThumbQueue::report(ThumbRequest request, MediaProperties findings) {
  const std::string key = request.key;
  try {
    co_await services_.report(std::move(request), findings);
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).error("thumbnail callback failed for {}", key);
  }
}

/// Returns false also if the disk doesn't respond, and true if the system reports an error.
awaitable<bool> ThumbQueue::file_exists(fs::path file) {
  try {
    co_return co_await services_.disks.run(file, [file] {
      std::error_code unknown;
      return fs::exists(file, unknown) || unknown;
    });
  } catch (const DiskTimeout&) {
    co_return false;
  }
}

awaitable<Rendered> ThumbQueue::render(fs::path source) {
  // Read a byte first: if the disk sleeps, it wakes up here, where no time limit would blame the file for the delay.
  co_await services_.disks.run(
      source, [source] { qv_sdk::platform::File(source, qv_sdk::platform::File::Use::READ).read(0, 1); });
  if (is_video(source)) {
    co_return co_await render_video(source);
  }
  co_return to_rendered(co_await services_.drawing.draw(source, pictures::Shape::THUMBNAIL));
}

awaitable<Rendered> ThumbQueue::render_video(fs::path source) {
  const auto tools = co_await services_.video_tools();
  if (!tools) {
    throw DrawingUnavailable("there are no programs for videos");
  }
  Rendered result;
  if (const std::optional<VideoInfo> video = co_await inspect_video(*tools, source)) {
    if (!video->frame.empty()) {
      result = to_rendered(co_await services_.drawing.draw(video->frame, pictures::Shape::THUMBNAIL));
    }
    // These come after the drawing, because `to_rendered` replaces the whole result, findings
    // included.
    result.findings.duration = video->duration;
    // A file without pictures that lasts 180 seconds counts as audio. If its duration is unknown
    // too, it doesn't.
    result.findings.audio_only = !video->has_pictures && video->duration.has_value();
  }
  co_return result;
}

awaitable<std::optional<std::string>> ThumbQueue::read(fs::path project_dir, std::string key) {
  if (is_closed_) {
    co_return std::nullopt;
  }
  co_return co_await services_.pool.run([store = store_, project_dir, key] { return store->read(project_dir, key); });
}

void ThumbQueue::drop_jobs_if(const auto& matches) {
  const auto drop = [&](const std::shared_ptr<Job>& job) {
    const bool is_match = matches(job->request);
    if (is_match) {
      job->is_dropped = true;
      finish(*job);
    }
    return is_match;
  };
  std::erase_if(urgent_, drop);
  // Running jobs stay in their list until their worker is done with them, but those who wait are
  // released now. The return value of `drop` has no effect here.
  std::ranges::for_each(running_, drop);
}

awaitable<void> ThumbQueue::discard(fs::path project_dir, std::shared_ptr<const std::vector<std::string>> keys) {
  // Otherwise files that are still in `submitted_` would enter the backlog after the removal.
  enqueue();
  drop_jobs_if([&](const ThumbRequest& request) {
    return request.project_dir == project_dir && std::ranges::find(*keys, request.key) != keys->end();
  });
  if (!backlog_.empty()) {
    std::ranges::for_each(*keys, [&](const std::string& key) { backlog_.remove(project_dir, key); });
  }
  try {
    // The jobs are marked before this wait, so one that finishes rendering meanwhile isn't stored.
    co_await services_.pool.run([store = store_, project_dir, keys] { store->remove(project_dir, *keys); });
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception())
        .warning("could not remove the thumbnails of what was thrown away in {}", project_dir.string());
  }
}

awaitable<void> ThumbQueue::release(fs::path project_dir) {
  enqueue();
  drop_jobs_if([&](const ThumbRequest& request) { return request.project_dir == project_dir; });
  backlog_.remove_all(project_dir);
  // Unlike in `discard`, a failure of the store reaches the caller.
  return services_.pool.run([store = store_, project_dir] { store->release(project_dir); });
}

awaitable<void> ThumbQueue::close() {
  is_closed_ = true;
  drop_jobs_if([](const ThumbRequest&) { return true; });
  submitted_.clear();
  backlog_.clear();
  // Workers stop first because they start reports among the background tasks. The store closes
  // last, when neither group uses it any more.
  co_await loop::stop_background(workers_);
  co_await loop::stop_background(background_tasks_);
  co_await services_.pool.run([store = store_] { store->close(); });
}

}  // namespace qv_core::thumbs
