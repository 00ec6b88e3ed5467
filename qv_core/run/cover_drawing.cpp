#include "qv_core/run/cover_drawing.hpp"

#include "qv_core/run/registry.hpp"
#include "qv_core/thumbs/kinds.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::run {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.run.manager");

}  // namespace

CoverDrawing::CoverDrawing(const RunServices& core, const Project& project)
    : services_(core),
      project_(project),
      home_(std::make_shared<const thumbs::ThumbProject>(core.paths.project_dir(project.id), project.destination,
                                                         project.plugin_id.value_or(""))) {}

void CoverDrawing::offer(std::string_view key, std::string_view path) {
  if (is_settled_ || taken_up_ == COVER_TRIES) {
    return;
  }
  ++taken_up_;
  waiting_.push_back(home_->request_for(std::string(key), path));
  if (!task_ || task_->done()) {
    task_.emplace(services_.executor, "cover-" + project_.id, draw_offered());
  }
}

awaitable<void> CoverDrawing::draw_offered() {
  while (!waiting_.empty() && !is_settled_) {
    thumbs::ThumbRequest picture = std::move(waiting_.front());
    waiting_.pop_front();
    co_await draw(std::move(picture));
  }
}

awaitable<void> CoverDrawing::finish() {
  if (task_) {
    co_await task_->wait();
  }
  using Files = std::vector<ThumbRecords::Representative>;
  const auto look = [](ProjectRegistry& records) {
    return records.thumbs().representatives(thumbs::RENDERABLE_EXTENSIONS, COVER_TRIES);
  };
  const Files files = co_await services_.pool.run([look, project_dir = home_->project_dir] {
    // The cover that this run has drawn may have been thrown away with its file.
    return thumbs::has_cover(project_dir) ? Files() : try_records(project_dir, "", look).value_or(Files());
  });
  is_settled_ = false;
  for (auto file = files.begin(); file != files.end() && !is_settled_; ++file) {
    co_await draw(home_->request_for(file->key, file->path));
  }
}

awaitable<void> CoverDrawing::draw(thumbs::ThumbRequest picture) {
  const auto look = [project_dir = picture.project_dir] { return thumbs::has_cover(project_dir); };
  const auto origin = services_.covers.origin(picture.project_dir, picture.key);
  try {
    is_settled_ = co_await services_.pool.run(look);
    if (is_settled_) {
      co_return;
    }
    const auto found = co_await loop::with_limit(picture_of(picture), services_.clock, COVER_BUDGET);
    if (!found) {
      LOG.info("cover for project {} gave up waiting on its picture", project_.id);
    } else if (*found && co_await services_.covers.save(origin, **found, /*replace=*/false)) {
      is_settled_ = true;
      services_.projects.publish_change(project_.id, "updated");
    } else {
      is_settled_ = co_await services_.pool.run(look);
    }
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).warning("could not draw a cover for project {}", project_.id);
  }
}

/// Returns the thumbnail of a file, or `std::nullopt` if there is none and none can be made. Has it made at once, since
/// the file may wait behind a thousand others in the queue.
awaitable<std::optional<std::string>> CoverDrawing::picture_of(thumbs::ThumbRequest picture) {
  if (auto cached = co_await services_.thumbs.read(picture.project_dir, picture.key)) {
    co_return cached;
  }
  if (!co_await services_.thumbs.can_make(picture.source)) {
    co_return std::nullopt;
  }
  auto made = co_await services_.thumbs.make_now(picture);
  co_return made ? std::move(made->data) : std::nullopt;
}

awaitable<void> draw_cover(const RunServices& core, Project project) {
  CoverDrawing drawing(core, project);
  co_await drawing.finish();
}

}  // namespace qv_core::run
