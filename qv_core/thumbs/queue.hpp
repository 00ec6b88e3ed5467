#pragma once

#include <cstddef>
#include <filesystem>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

#include "qv_core/thumbs/drawing_pool.hpp"
#include "qv_core/thumbs/request.hpp"
#include "qv_core/thumbs/store.hpp"
#include "qv_core/thumbs/video_tools.hpp"
#include "qv_sdk/loop/pool.hpp"

namespace qv_core::thumbs {

/// Makes thumbnails, a few at a time. What a person is waiting for is on top of the stack, and one worker is kept for
/// it: it never waits behind what a run has landed, be that ten thousand pictures. Belongs to the loop's thread.
class ThumbQueue {
 public:
  static constexpr std::size_t MOST_WAITING = 50'000;

  struct Surroundings {
    loop::Executor executor;
    loop::Pool& pool;
    DrawingPool& drawing;

    /// Where the person has the programs for videos, looked for anew each time.
    std::function<awaitable<std::optional<VideoTools>>()> video_tools;

    /// Hears of every outcome, once the thumbnail is in the store.
    std::function<awaitable<void>(const ThumbRequest& request, const Rendered& made)> report;
  };

  explicit ThumbQueue(Surroundings surroundings);

  awaitable<bool> video_supported();

  /// By the file's name, and by what this machine has.
  awaitable<bool> can_make(std::filesystem::path file);

  /// Puts it under all that waits, and answers nobody. One that waits already isn't added twice. Beyond `MOST_WAITING`
  /// it is left for when somebody looks at the file.
  void submit(ThumbRequest request);

  /// Makes it next. Nothing when the file couldn't be looked at, which says nothing of whether there is a picture in
  /// it: it may have another name by now. If the task that waits is cancelled, the thumbnail is made all the same.
  awaitable<std::optional<Rendered>> make_now(ThumbRequest request);

  /// The thumbnail as it was last made, from whichever version of the file.
  awaitable<std::optional<std::string>> read(std::filesystem::path project_dir, std::string key);

  /// Drops what waits or is being made for a project whose folder is about to be removed, and lets go of its
  /// thumbnails.
  awaitable<void> release(std::filesystem::path project_dir);

  /// Drops all that waits and all that is being made.
  awaitable<void> close();

 private:
  struct Job {
    ThumbRequest request;
    bool is_urgent = false;
    bool is_done = false;
    std::optional<Rendered> made{};
    loop::Condition done{};
  };
  using Jobs = std::list<std::shared_ptr<Job>>;

  std::shared_ptr<Job> add(ThumbRequest request, bool is_urgent);
  void employ();
  std::shared_ptr<Job> take();
  void finish(Job& job);

  awaitable<void> work();
  awaitable<void> make(Job& job);
  awaitable<void> keep(const ThumbRequest& request, const Rendered& made);
  awaitable<Rendered> render(std::filesystem::path source);
  awaitable<Rendered> render_video(std::filesystem::path source);

  Surroundings core_;
  std::shared_ptr<ThumbStore> store_ = std::make_shared<ThumbStore>();
  Jobs waiting_;  ///< the next one first
  std::unordered_map<std::string, Jobs::iterator> places_;
  Jobs under_way_;
  loop::TaskGroup workers_;
  bool is_closed_ = false;
};

}  // namespace qv_core::thumbs
