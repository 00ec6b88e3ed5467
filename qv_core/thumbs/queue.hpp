#pragma once

#include <atomic>
#include <cstddef>
#include <filesystem>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/thumbs/backlog.hpp"
#include "qv_core/thumbs/drawing_pool.hpp"
#include "qv_core/thumbs/request.hpp"
#include "qv_core/thumbs/store.hpp"
#include "qv_core/thumbs/videos.hpp"
#include "qv_sdk/clock.hpp"
#include "qv_sdk/loop/pool.hpp"

namespace qv_core::thumbs {

/// Makes thumbnails, a few at a time. What a person is waiting for comes first, and one worker is kept for it: it never
/// waits behind what a run has landed, be that ten thousand pictures. Belongs to the loop's thread.
class ThumbQueue {
 public:
  static constexpr std::size_t MOST_WAITING = 50'000;

  // A run that lands more than about 3,000 files in a second would be slowed down by the drawing of their thumbnails.
  // Until it is calmer, one is made now and then, and those that a person waits for. It can't be fewer files: a run may
  // go on at such a pace for hours, and all that is beyond `MOST_WAITING` by then gets none.
  static constexpr ClockSeconds NOW_AND_THEN{0.25};
  static constexpr std::size_t MANY_FILES = 1500;  ///< see `landed_`

  struct Services {
    loop::Executor executor;
    loop::Pool& pool;
    qv_sdk::Clock& clock;
    DrawingPool& drawing;

    /// Where the person has the programs for videos, looked for anew each time.
    std::function<awaitable<std::optional<VideoTools>>()> video_tools;

    /// Puts an outcome on record, once the thumbnail is in the store.
    std::function<awaitable<void>(ThumbRequest request, Findings found)> report;
  };

  explicit ThumbQueue(Services services);

  awaitable<bool> video_supported();

  /// By the file's name, and by what this machine has.
  awaitable<bool> can_make(std::filesystem::path file);

  /// Puts them under all that waits, and answers nobody. One that waits already isn't added twice. Beyond
  /// `MOST_WAITING` they are left for when somebody looks at the files.
  void submit(std::vector<Backlog::File> files);

  /// Hears how many files a run has just put on record, whether or not they can have thumbnails.
  void note_landed(std::size_t files);

  /// Makes it next. Nothing when the file couldn't be looked at, which says nothing of whether there is a picture in
  /// it: it may have another name by now. If the task that waits is cancelled, the thumbnail is made all the same.
  awaitable<std::optional<Rendered>> make_now(ThumbRequest request);

  /// The thumbnail as it was last made, from whichever version of the file.
  awaitable<std::optional<std::string>> read(std::filesystem::path project_dir, std::string key);

  /// Removes the thumbnails of files that were thrown away, with what waits or is being made of them. Failures are
  /// logged.
  awaitable<void> discard(std::filesystem::path project_dir, std::shared_ptr<const std::vector<std::string>> keys);

  /// Drops what waits or is being made for a project whose folder is about to be removed, and lets go of its
  /// thumbnails.
  awaitable<void> release(std::filesystem::path project_dir);

  /// Drops all that waits and all that is being made.
  awaitable<void> close();

 private:
  struct Job {
    ThumbRequest request;
    bool is_urgent = false;   ///< made by the worker that is kept for such
    bool is_awaited = false;  ///< somebody waits for it, which may have begun after the job
    bool is_done = false;
    std::atomic<bool> is_dropped = false;  ///< what it makes isn't to be stored, says the loop to the pool
    std::optional<Rendered> made{};
    loop::Condition done{};

    bool is_of(const std::filesystem::path& project_dir, std::string_view key) const {
      return request.key == key && request.project_dir == project_dir;
    }
  };
  using Jobs = std::list<std::shared_ptr<Job>>;

  awaitable<void> sort_in_soon();
  void sort_in();
  void sort_in(Backlog::File file);
  std::shared_ptr<Job> ask_for(ThumbRequest request);
  void employ();
  bool has_work() const;
  bool is_waiting(const ThumbRequest& request) const;
  std::shared_ptr<Job> next_job();
  void finish(Job& job);
  void drop_if(const auto& is_meant);
  awaitable<void> keep_pace();

  awaitable<void> work();
  awaitable<void> make(std::shared_ptr<Job> job);
  awaitable<void> keep(std::shared_ptr<Job> job);
  awaitable<void> report(ThumbRequest request, Findings found);
  awaitable<Rendered> render(std::filesystem::path source);
  awaitable<Rendered> render_video(std::filesystem::path source);

  Services core_;
  std::shared_ptr<ThumbStore> store_ = std::make_shared<ThumbStore>();
  Jobs urgent_;                           ///< the next one first
  std::vector<Backlog::File> submitted_;  ///< and not in the backlog yet
  Backlog backlog_;
  Jobs under_way_;
  std::size_t landed_ = 0;  ///< files, of which half are forgotten each `NOW_AND_THEN`, as a run may pause for its disk
  bool is_watching_ = false;
  bool are_many_landing_ = false;
  bool has_turn_ = false;  ///< one in the background may be made all the same
  loop::TaskGroup workers_;
  loop::TaskGroup others_;
  bool is_closed_ = false;
};

}  // namespace qv_core::thumbs
