/*
 * Tries a few of a project's files, one after another, until there is a cover. `offer` queues
 * files during the run and starts a task that draws them. `finish` waits for that task, then takes
 * files from the project's records. Both ways lead through `draw`, which notes the outcome in
 * `has_cover_` and logs a failed drawing, so that the next file gets its turn.
 */
#include "qv_core/run/cover_drawing.hpp"

#include "qv_core/run/registry.hpp"
#include "qv_core/thumbs/kinds.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::run {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.run.manager");

}  // namespace

CoverDrawing::CoverDrawing(const RunServices& services, const Project& project)
    : services_(services),
      project_(project),
      thumb_project_(std::make_shared<const thumbs::ThumbProject>(
          services.paths.project_dir(project.id), project.destination, project.plugin_id.value_or(""))) {}

void CoverDrawing::offer(std::string_view key, std::string_view path) {
  // Counts offers, not successes: after three, later files are ignored even if none of the three
  // gave a cover.
  if (has_cover_ || tries_ == COVER_TRIES) {
    return;
  }
  ++tries_;
  candidates_.push_back(thumb_project_->request_for(std::string(key), path));
  // A task that still runs finds the new candidate in its loop. Only one that has ended needs a
  // successor.
  if (!task_ || task_->done()) {
    task_.emplace(services_.executor, "cover-" + project_.id, draw_candidates());
  }
}

awaitable<void> CoverDrawing::draw_candidates() {
  while (!candidates_.empty() && !has_cover_) {
    // Taken off the queue before the wait, because `offer` may append while `draw` is suspended.
    thumbs::ThumbRequest picture = std::move(candidates_.front());
    candidates_.pop_front();
    co_await draw(std::move(picture));
  }
}

awaitable<void> CoverDrawing::finish() {
  if (task_) {
    co_await task_->wait();
  }
  using Files = std::vector<ThumbRecords::Representative>;
  const auto find_files = [](ProjectRegistry& records) {
    return records.thumbs().representatives(thumbs::RENDERABLE_EXTENSIONS, COVER_TRIES);
  };
  const Files files = co_await services_.pool.run([find_files, project_dir = thumb_project_->project_dir] {
    // The cover that this run has drawn may have been thrown away with its file.
    return thumbs::has_cover(project_dir) ? Files() : try_records(project_dir, "", find_files).value_or(Files());
  });
  // What an earlier try found may be outdated. If a cover exists, `files` is empty and the loop
  // does nothing.
  has_cover_ = false;
  for (auto file = files.begin(); file != files.end() && !has_cover_; ++file) {
    co_await draw(thumb_project_->request_for(file->key, file->path));
  }
}

awaitable<void> CoverDrawing::draw(thumbs::ThumbRequest picture) {
  const auto find_cover = [project_dir = picture.project_dir] { return thumbs::has_cover(project_dir); };
  const auto origin = services_.covers.origin(picture.project_dir, picture.key);
  try {
    has_cover_ = co_await services_.pool.run(find_cover);
    if (has_cover_) {
      co_return;
    }
    // The outer optional is empty after a timeout, the inner one if the file gives no thumbnail.
    const auto thumbnail = co_await loop::with_timeout(thumbnail_of(picture), services_.clock, COVER_BUDGET);
    if (!thumbnail) {
      LOG.info("cover for project {} gave up waiting on its picture", project_.id);
    } else if (*thumbnail && co_await services_.covers.save(origin, **thumbnail, /*replace=*/false)) {
      has_cover_ = true;
      services_.projects.publish_change(project_.id, "updated");
    } else {
      // Nothing was saved, but a cover may have come from elsewhere meanwhile. Then no further
      // file is tried.
      has_cover_ = co_await services_.pool.run(find_cover);
    }
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).warning("could not draw a cover for project {}", project_.id);
  }
}

/// Returns the thumbnail of a file, or `std::nullopt` if there is none and none can be made. Has it made at once, since
/// the file may wait behind a thousand others in the queue.
awaitable<std::optional<std::string>> CoverDrawing::thumbnail_of(thumbs::ThumbRequest picture) {
  if (auto cached = co_await services_.thumbs.read(picture.project_dir, picture.key)) {
    co_return cached;
  }
  if (!co_await services_.thumbs.can_make(picture.source)) {
    co_return std::nullopt;
  }
  auto thumbnail = co_await services_.thumbs.make_now(picture);
  co_return thumbnail ? std::move(thumbnail->data) : std::nullopt;
}

// Takes the project by value, since `drawing` keeps a reference to it while the coroutine is
// suspended.
awaitable<void> draw_cover(const RunServices& services, Project project) {
  CoverDrawing drawing(services, project);
  co_await drawing.finish();
}

}  // namespace qv_core::run
