#include "qv_core/thumbs/queue.hpp"

#include <algorithm>
#include <thread>

#include "qv_core/thumbs/kinds.hpp"
#include "qv_core/thumbs/videos.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::thumbs {
namespace {

namespace fs = std::filesystem;

constexpr qv_sdk::Logger LOG("qv_core.thumbs.queue");

/// How many thumbnails are made at once that nobody waits for.
std::size_t most_in_background() {
  static const std::size_t most = std::clamp(std::thread::hardware_concurrency() / 2, 1U, 4U);
  return most;
}

std::string name_of(const ThumbRequest& request) { return request.project_dir.native() + '\0' + request.key; }

Rendered rendered(std::optional<pictures::Drawn> drawn) {
  return drawn ? Rendered{.data = std::move(drawn->webp), .width = drawn->size.width, .height = drawn->size.height}
               : Rendered();
}

}  // namespace

ThumbQueue::ThumbQueue(Surroundings surroundings)
    : core_(std::move(surroundings)), workers_(core_.executor, "the making of thumbnails") {}

awaitable<bool> ThumbQueue::video_supported() { co_return (co_await core_.video_tools()).has_value(); }

awaitable<bool> ThumbQueue::can_make(fs::path file) {
  co_return can_render(file, is_video(file) && co_await video_supported());
}

void ThumbQueue::submit(ThumbRequest request) { add(std::move(request), /*is_urgent=*/false); }

awaitable<std::optional<Rendered>> ThumbQueue::make_now(ThumbRequest request) {
  const std::shared_ptr<Job> job = add(std::move(request), /*is_urgent=*/true);
  co_await job->done.wait([&] { return job->is_done; });
  co_return job->made;
}

std::shared_ptr<ThumbQueue::Job> ThumbQueue::add(ThumbRequest request, bool is_urgent) {
  const std::string name = name_of(request);
  const auto place = places_.find(name);
  if (place != places_.end()) {
    const std::shared_ptr<Job> job = *place->second;
    job->request = std::move(request);  // the file may have another name by now
    if (is_urgent) {
      job->is_urgent = true;
      waiting_.splice(waiting_.begin(), waiting_, place->second);
      employ();
    }
    return job;
  }
  // One that was begun for a run may be of an older version of the file, so a run always asks anew.
  const auto begun = std::ranges::find_if(under_way_, [&](const auto& job) {
    return name_of(job->request) == name && job->request.source == request.source;
  });
  if (is_urgent && begun != under_way_.end()) {
    return *begun;
  }
  const auto job = std::make_shared<Job>();
  job->request = std::move(request);
  job->is_urgent = is_urgent;
  if (is_closed_ || (!is_urgent && waiting_.size() >= MOST_WAITING)) {
    finish(*job);
    return job;
  }
  places_.emplace(name, waiting_.insert(is_urgent ? waiting_.begin() : waiting_.end(), job));
  employ();
  return job;
}

/// One more worker than that is for what is urgent.
void ThumbQueue::employ() {
  if (workers_.size() <= most_in_background()) {
    workers_.start(work());
  }
}

std::shared_ptr<ThumbQueue::Job> ThumbQueue::take() {
  const auto in_background = std::ranges::count(under_way_, false, &Job::is_urgent);
  if (waiting_.empty() ||
      (!waiting_.front()->is_urgent && std::cmp_greater_equal(in_background, most_in_background()))) {
    return nullptr;
  }
  const std::shared_ptr<Job> job = waiting_.front();
  places_.erase(name_of(job->request));
  under_way_.splice(under_way_.end(), waiting_, waiting_.begin());
  return job;
}

void ThumbQueue::finish(Job& job) {
  job.is_done = true;
  job.done.notify();
}

awaitable<void> ThumbQueue::work() {
  while (const std::shared_ptr<Job> job = take()) {
    co_await make(*job);
    under_way_.remove(job);
    finish(*job);
  }
}

awaitable<void> ThumbQueue::make(Job& job) {
  const ThumbRequest& request = job.request;
  Rendered made;
  try {
    made = co_await render(request.source);
  } catch (const std::exception& error) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).warning("thumbnail worker died on {}", request.key);
    if (dynamic_cast<const Deadly*>(&error) == nullptr) {
      co_return;  // the next look may find a picture
    }
  }
  job.made = made;
  // Meanwhile the file may have landed again, and this is of an older version, or its project may have gone.
  if (!places_.contains(name_of(request)) && !job.is_done) {
    co_await keep(request, made);
  }
}

awaitable<void> ThumbQueue::keep(const ThumbRequest& request, const Rendered& made) {
  if (made.data) {
    const auto write = [store = store_, request, picture = *made.data] {
      store->write(request.project_dir, request.key, picture);
    };
    try {
      co_await core_.pool.run(write);
    } catch (const std::exception&) {
      loop::rethrow_cancellation();
      LOG.because(std::current_exception()).warning("could not store a thumbnail for {}", request.key);
      co_return;
    }
  }
  try {
    co_await core_.report(request, made);
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).error("thumbnail callback failed for {}", request.key);
  }
}

awaitable<Rendered> ThumbQueue::render(fs::path source) {
  // If its disk sleeps, that is woken here, where no time limit makes it look like the file's fault.
  co_await core_.pool.run([source] { qv_sdk::platform::File(source, qv_sdk::platform::File::Use::READ).read(0, 1); });
  if (is_video(source)) {
    co_return co_await render_video(source);
  }
  co_return rendered(co_await core_.drawing.draw(source, pictures::Shape::THUMBNAIL));
}

awaitable<Rendered> ThumbQueue::render_video(fs::path source) {
  const auto tools = co_await core_.video_tools();
  if (!tools) {
    throw Unreachable("there are no programs for videos");
  }
  Rendered made;
  if (const std::optional<Footage> footage = co_await look_at_video(*tools, source)) {
    if (!footage->frame.empty()) {
      made = rendered(co_await core_.drawing.draw(footage->frame, pictures::Shape::THUMBNAIL));
    }
    made.duration = footage->duration;
    made.audio_only = !footage->has_pictures && footage->duration.has_value();
  }
  co_return made;
}

awaitable<std::optional<std::string>> ThumbQueue::read(fs::path project_dir, std::string key) {
  if (is_closed_) {
    co_return std::nullopt;
  }
  co_return co_await core_.pool.run([store = store_, project_dir, key] { return store->read(project_dir, key); });
}

awaitable<void> ThumbQueue::release(fs::path project_dir) {
  const auto drop = [&](const std::shared_ptr<Job>& job) {
    const bool is_of_it = job->request.project_dir == project_dir;
    if (is_of_it) {
      places_.erase(name_of(job->request));
      finish(*job);
    }
    return is_of_it;
  };
  std::erase_if(waiting_, drop);
  std::ranges::for_each(under_way_, drop);
  return core_.pool.run([store = store_, project_dir] { store->release(project_dir); });
}

awaitable<void> ThumbQueue::close() {
  is_closed_ = true;
  for (Jobs* const jobs : {&waiting_, &under_way_}) {
    std::ranges::for_each(*jobs, [this](const auto& job) { finish(*job); });
  }
  waiting_.clear();
  places_.clear();
  co_await loop::stop_background(workers_);
  co_await core_.pool.run([store = store_] { store->close(); });
}

}  // namespace qv_core::thumbs
