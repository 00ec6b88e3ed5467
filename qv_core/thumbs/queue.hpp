#pragma once

#include <atomic>
#include <cstddef>
#include <filesystem>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv_core/thumbs/backlog.hpp"
#include "qv_core/thumbs/drawing_pool.hpp"
#include "qv_core/thumbs/request.hpp"
#include "qv_core/thumbs/store.hpp"
#include "qv_core/thumbs/videos.hpp"
#include "qv_sdk/clock.hpp"
#include "qv_sdk/loop/thread_pool.hpp"

namespace qv_core {
class DiskThreads;
}

namespace qv_core::thumbs {

/// Makes thumbnails, a few at a time. Those that a person waits for come first, and one worker is reserved for them. So
/// they never wait behind what a run has landed, be that ten thousand pictures. Not thread-safe: use it on the loop's
/// thread.
class ThumbQueue {
 public:
  static constexpr std::size_t MAX_WAITING = 50'000;

  /// How often somebody may end the process that draws a file. The system does so again and again if the picture needs
  /// more memory than there is.
  static constexpr int MAX_KILLS = 2;

  // Drawing thumbnails would slow down a run that lands more than about 3,000 files in a second. Until it is calmer,
  // only one thumbnail per `BACKGROUND_INTERVAL` is made in the background, besides those that a person waits for. The
  // limit can't be lower: a run may go on at such a pace for hours, and gets no thumbnails beyond `MAX_WAITING`.
  static constexpr ClockSeconds BACKGROUND_INTERVAL{0.25};
  static constexpr std::size_t MAX_LANDED_FOR_BACKGROUND = 1500;  ///< see `landed_`

  struct Services {
    loop::Executor executor;
    loop::ThreadPool& pool;
    DiskThreads& disks;
    qv_sdk::Clock& clock;
    DrawingPool& drawing;

    /// Returns the person's programs for videos, if any. Looks for them anew each time.
    std::function<awaitable<std::optional<VideoTools>>()> video_tools;

    /// Records an outcome, once the thumbnail is in the store.
    std::function<awaitable<void>(ThumbRequest request, MediaProperties findings)> report;
  };

  explicit ThumbQueue(Services services);

  awaitable<bool> video_supported();

  /// Returns whether the file can have a thumbnail, by its name and by the programs on this machine.
  awaitable<bool> can_make(std::filesystem::path file);

  /// Queues thumbnails to be made in the background. A file that waits already isn't added twice. Files beyond
  /// `MAX_WAITING` are left out: their thumbnails are made when somebody looks at them.
  void submit(std::vector<Backlog::File> files);

  /// Tells the queue how many files a run has just put on record, whether or not they can have thumbnails.
  void note_landed(std::size_t files);

  /// Makes this thumbnail next. Returns `std::nullopt` if that couldn't be tried to the end, which doesn't mean that
  /// the file has no picture: it may have another name by now, or somebody has ended the process that drew it. After
  /// MAX_KILLS, there is no picture until the file lands anew or the core starts again. If the waiting task is
  /// cancelled, the thumbnail is made all the same.
  awaitable<std::optional<Rendered>> make_now(ThumbRequest request);

  /// Returns the thumbnail as it was last made, perhaps of an older version of the file, or `std::nullopt`.
  awaitable<std::optional<std::string>> read(std::filesystem::path project_dir, std::string key);

  /// Removes the thumbnails of files that were thrown away, and drops those that wait or are being made. Failures are
  /// only logged.
  awaitable<void> discard(std::filesystem::path project_dir, std::shared_ptr<const std::vector<std::string>> keys);

  /// Drops the thumbnails that wait or are being made for a project, and closes its cache. Call this before its folder
  /// is removed.
  awaitable<void> release(std::filesystem::path project_dir);

  /// Drops all thumbnails that wait or are being made, and makes no more.
  awaitable<void> close();

 private:
  struct Job {
    ThumbRequest request;
    bool is_urgent = false;   ///< comes from `make_now`, and doesn't count as made in the background
    bool is_awaited = false;  ///< a task waits for it, perhaps only since the job has begun
    bool is_done = false;
    std::atomic<bool> is_dropped = false;  ///< set on the loop, read in the pool: the result must not be stored
    std::optional<Rendered> result{};
    loop::Condition done{};

    bool is_for(const std::filesystem::path& project_dir, std::string_view key) const {
      return request.key == key && request.project_dir == project_dir;
    }
  };
  using Jobs = std::list<std::shared_ptr<Job>>;

  awaitable<void> enqueue_soon();
  void enqueue();
  void add_waiting(Backlog::File file);
  std::shared_ptr<Job> find_or_add_urgent(ThumbRequest request);
  void start_workers();
  bool has_work() const;
  bool is_waiting(const ThumbRequest& request) const;
  std::shared_ptr<Job> next_job();
  void finish(Job& job);
  void drop_jobs_if(const auto& matches);
  awaitable<void> limit_background();

  awaitable<void> work();
  awaitable<void> make(std::shared_ptr<Job> job);
  bool is_given_up(const ThumbRequest& request) const;
  awaitable<void> store_and_report(std::shared_ptr<Job> job);
  awaitable<void> report(ThumbRequest request, MediaProperties findings);
  awaitable<bool> file_exists(std::filesystem::path file);
  awaitable<Rendered> render(std::filesystem::path source);
  awaitable<Rendered> render_video(std::filesystem::path source);

  Services services_;
  std::shared_ptr<ThumbStore> store_ = std::make_shared<ThumbStore>();
  Jobs urgent_;                           ///< the next one first
  std::vector<Backlog::File> submitted_;  ///< not in the backlog yet
  Backlog backlog_;
  Jobs running_;
  std::map<std::pair<std::filesystem::path, std::string>, int> kills_;  ///< see MAX_KILLS; by project folder and key

  /// Files that have landed. Halved each `BACKGROUND_INTERVAL`, and not reset, since a run may pause for its disk.
  std::size_t landed_ = 0;

  bool is_watching_ = false;
  bool are_many_landing_ = false;
  bool may_make_one_ = false;  ///< lets one be made in the background although many files are landing
  loop::TaskGroup workers_;
  loop::TaskGroup background_tasks_;
  bool is_closed_ = false;
};

}  // namespace qv_core::thumbs
