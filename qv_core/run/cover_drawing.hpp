#pragma once

#include <cstddef>
#include <deque>
#include <optional>
#include <string>

#include "qv_core/run/services.hpp"
#include "qv_sdk/loop/task.hpp"

namespace qv_core::run {

inline constexpr std::size_t COVER_TRIES = 3;      ///< files that a run takes up as they land
inline constexpr ClockSeconds COVER_BUDGET{15.0};  ///< for the picture of one

/// Gives a project its cover while it runs, unless it has one: a run never takes the place of what a person or a site's
/// author has chosen. Nothing that fails here is a failure of the run.
class CoverDrawing {
 public:
  CoverDrawing(const RunServices& core, const Project& project) : core_(core), project_(project) {}

  thumbs::ThumbRequest request_for(std::string key, std::string_view path) const;

  /// A file has landed that can have a thumbnail. It is drawn beside the run.
  void offer(thumbs::ThumbRequest picture);

  /// Waits for what is being drawn, and then tries the project's first picture, from whichever run.
  awaitable<void> finish();

 private:
  awaitable<void> draw_offered();
  awaitable<void> draw(thumbs::ThumbRequest picture);
  awaitable<std::optional<std::string>> picture_of(thumbs::ThumbRequest picture);

  const RunServices& core_;
  const Project& project_;
  std::deque<thumbs::ThumbRequest> waiting_;
  std::size_t taken_up_ = 0;
  bool is_settled_ = false;  ///< there is a cover
  std::optional<loop::Task> task_;
};

}  // namespace qv_core::run
