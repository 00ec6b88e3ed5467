#pragma once

#include <cstddef>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "qv_core/run/services.hpp"
#include "qv_sdk/loop/task.hpp"

namespace qv_core::run {

inline constexpr std::size_t COVER_TRIES = 3;      ///< files that a run tries as they land, and as many at its end
inline constexpr ClockSeconds COVER_BUDGET{15.0};  ///< for the picture of one file

/// Draws a project's cover while the project runs, unless it has one: a run never replaces what a person or a site's
/// author has chosen. Nothing that fails here is a failure of the run.
class CoverDrawing {
 public:
  CoverDrawing(const RunServices& services, const Project& project);

  /// What the project's thumbnails have in common.
  const std::shared_ptr<const thumbs::ThumbProject>& thumb_project() const { return thumb_project_; }

  /// To be called when a file has landed that can have a thumbnail. Returns at once, and draws the cover beside the
  /// run.
  void offer(std::string_view key, std::string_view path);

  /// Waits for what is being drawn. If there is no cover then, tries the project's first pictures, whichever run has
  /// brought them.
  awaitable<void> finish();

 private:
  awaitable<void> draw_candidates();
  awaitable<void> draw(thumbs::ThumbRequest picture);
  awaitable<std::optional<std::string>> thumbnail_of(thumbs::ThumbRequest picture);

  const RunServices& services_;
  const Project& project_;
  std::shared_ptr<const thumbs::ThumbProject> thumb_project_;
  std::deque<thumbs::ThumbRequest> candidates_;
  std::size_t tries_ = 0;
  bool has_cover_ = false;
  std::optional<loop::Task> task_;
};

/// Draws a project's cover from the files that it has, unless it has one.
awaitable<void> draw_cover(const RunServices& services, Project project);

}  // namespace qv_core::run
