#pragma once

#include <map>
#include <optional>
#include <string>

#include "qv_core/events.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_core/thumbs/request.hpp"
#include "qv_sdk/clock.hpp"
#include "qv_sdk/loop/pool.hpp"
#include "qv_sdk/loop/task_group.hpp"

namespace qv_core::run {

inline constexpr ClockSeconds MEASURED_EVERY{1.0};  ///< the least time between two announcements for one project

/// Puts what came of thumbnails into the records of their projects, and tells the interfaces when rows that they show
/// have learned something: a file is listed as soon as it lands, and measured a moment later.
class ThumbOutcomes {
 public:
  /// `tasks` carries the announcements that have to wait.
  ThumbOutcomes(loop::Pool& pool, qv_sdk::Clock& clock, Broadcaster& events, loop::TaskGroup& tasks)
      : pool_(pool), clock_(clock), events_(events), tasks_(tasks) {}

  /// An outcome for a project that has been deleted meanwhile is dropped.
  awaitable<void> record(const thumbs::ThumbRequest& request, const thumbs::Rendered& made);

 private:
  struct Announcements {
    std::optional<ClockSeconds> last{};
    bool is_next_due = false;  ///< one waits for its time
  };

  void say_something_was_measured(const std::string& project_id);
  void announce(const std::string& project_id);
  awaitable<void> announce_after(ClockSeconds time, std::string project_id);

  loop::Pool& pool_;
  qv_sdk::Clock& clock_;
  Broadcaster& events_;
  loop::TaskGroup& tasks_;
  std::map<std::string, Announcements> announcements_;  ///< by project
};

}  // namespace qv_core::run
