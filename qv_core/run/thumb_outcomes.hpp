#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "qv_core/events.hpp"
#include "qv_core/run/thumb_records.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_core/thumbs/request.hpp"
#include "qv_sdk/clock.hpp"
#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/loop/task_group.hpp"
#include "qv_sdk/loop/thread_pool.hpp"

namespace qv_core::run {

inline constexpr ClockSeconds MEASURED_EVERY{1.0};  ///< the least time between two events for one project

/// Writes to the projects' records what has come of thumbnails. Publishes an event when that adds something to rows
/// that interfaces show: a file is listed as soon as it lands, and measured a moment later.
class ThumbOutcomes {
 public:
  /// `tasks` runs the timers of events that have to wait.
  ThumbOutcomes(loop::ThreadPool& pool, qv_sdk::Clock& clock, Broadcaster& events, loop::TaskGroup& tasks)
      : pool_(pool), clock_(clock), events_(events), tasks_(tasks) {}

  /// Returns once the outcome is on record, or once the log says why it isn't. Outcomes that come for a project while
  /// others are being written are written together: each commit waits for the disk, and keeps a run from its records
  /// meanwhile. An outcome for a project that has been deleted is dropped.
  awaitable<void> record(thumbs::ThumbRequest request, thumbs::MediaProperties found);

 private:
  struct Batch {
    std::vector<ThumbRecords::Outcome> outcomes{};
    bool is_written = false;
  };
  /// The outcomes for one project and plug-in that aren't written yet.
  struct PendingOutcomes {
    std::shared_ptr<Batch> next = std::make_shared<Batch>();  ///< written by one of the tasks that wait for it
    bool is_writing = false;
    loop::Condition changed{};
  };

  struct PublishState {
    std::optional<ClockSeconds> last{};
    bool is_scheduled = false;  ///< an event waits for its time
  };

  awaitable<void> write(const std::filesystem::path& project_dir, const std::string& plugin_id,
                        std::shared_ptr<const Batch> batch);
  void publish_soon(const std::string& project_id);
  void publish(const std::string& project_id);
  awaitable<void> publish_after(ClockSeconds time, std::string project_id);

  loop::ThreadPool& pool_;
  qv_sdk::Clock& clock_;
  Broadcaster& events_;
  loop::TaskGroup& tasks_;
  /// By the project's folder and plug-in.
  std::map<std::pair<std::filesystem::path, std::string>, PendingOutcomes> pending_;
  std::map<std::string, PublishState> publish_states_;  ///< by project
};

}  // namespace qv_core::run
