#pragma once

#include <cstddef>
#include <filesystem>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <variant>
#include <vector>

#include "qv_core/pictures/picture.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/clock.hpp"
#include "qv_sdk/loop/task_group.hpp"

namespace qv_core::thumbs {

/// Thrown if a picture can't be drawn at the moment, which says nothing about the picture.
class DrawingUnavailable : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Thrown if a picture has made its process crash, send nonsense, or use up `DrawingPool::MAX_CPU_TIME`.
class PictureCrashed : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The processes that open strangers' pictures. Each draws one at a time, and is limited in memory, pixels and time, so
/// that a bad picture costs nobody more than itself. A process is started when all others are busy, and ends when it
/// has been idle for a while. The pool doesn't limit how many there are: callers must not draw a thousand pictures at
/// once.
///
/// Not thread-safe: use it on the loop's thread.
class DrawingPool {
 public:
  static constexpr RealSeconds START_TIMEOUT{30.0};
  static constexpr RealSeconds MAX_CPU_TIME{15.0};                 ///< processor time for one picture
  static constexpr std::size_t MAX_MEMORY = std::size_t{1} << 30;  ///< of a process, its libraries included
  static constexpr std::size_t MAX_DRAWN_SIZE = 4 << 20;           ///< bytes
  static constexpr ClockSeconds MAX_IDLE_TIME{60.0};

  using Source = std::variant<std::filesystem::path, std::string>;  ///< the path of a file, or the content of one

  DrawingPool(loop::Executor executor, qv_sdk::Clock& clock);
  DrawingPool(const DrawingPool&) = delete;
  DrawingPool& operator=(const DrawingPool&) = delete;
  ~DrawingPool();

  /// Returns `std::nullopt` if there is no picture in the source. Throws PictureCrashed, ipc::ProcessKilled, and
  /// DrawingUnavailable if the file can't be read, if no process can be started, and after `close`. Throws
  /// std::runtime_error if the machine has no time for it. Cancelling the task kills its process.
  awaitable<std::optional<pictures::DrawnPicture>> draw(Source source, pictures::Shape shape);

  /// Ends the idle processes, and starts no more. A busy one ends after its picture.
  awaitable<void> close();

 private:
  class DrawingProcess;

  std::unique_ptr<DrawingProcess> acquire();
  void release(std::unique_ptr<DrawingProcess> process);
  awaitable<void> end_idle_processes();

  loop::Executor executor_;
  qv_sdk::Clock& clock_;
  std::vector<std::unique_ptr<DrawingProcess>> idle_;  ///< idle processes, the longest idle first
  bool is_closed_ = false;
  bool is_watching_ = false;
  loop::TaskGroup idle_watch_;
};

}  // namespace qv_core::thumbs
