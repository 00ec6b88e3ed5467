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

/// A picture can't be had at the moment, which says nothing about the picture.
class Unreachable : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The process has crashed or found no end while it drew this picture, whose doing that was.
class Deadly : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The processes that open strangers' pictures. Each draws one at a time, and its limits on memory, pixels and time are
/// such that a picture can cost nobody more than itself. One is started when all others are busy, and ends when it has
/// had nothing to do for a while. Whoever draws sees to it that this isn't done for a thousand pictures at once.
class DrawingPool {
 public:
  static constexpr RealSeconds LONGEST_START{30.0};
  static constexpr RealSeconds MOST_WORK{15.0};                     ///< of a processor, for one picture
  static constexpr std::size_t MOST_MEMORY = std::size_t{1} << 30;  ///< of a process, its libraries included
  static constexpr std::size_t LARGEST_DRAWN = 4 << 20;             ///< bytes
  static constexpr ClockSeconds LONGEST_REST{60.0};

  using Source = std::variant<std::filesystem::path, std::string>;  ///< a file, or a picture itself

  DrawingPool(loop::Executor executor, qv_sdk::Clock& clock);
  DrawingPool(const DrawingPool&) = delete;
  DrawingPool& operator=(const DrawingPool&) = delete;
  ~DrawingPool();

  /// Nothing when there is no picture in it. Throws Deadly, and Unreachable for a file that can't be read, when no
  /// process can be started, and after `close`. A task that is cancelled takes its process along.
  awaitable<std::optional<pictures::Drawn>> draw(Source source, pictures::Shape shape);

  /// Ends the processes that have nothing to do, and starts no more. One that still draws ends after that.
  awaitable<void> close();

 private:
  class Drawer;

  std::unique_ptr<Drawer> borrow();
  void give_back(std::unique_ptr<Drawer> drawer);
  awaitable<void> end_the_idle();

  loop::Executor executor_;
  qv_sdk::Clock& clock_;
  std::vector<std::unique_ptr<Drawer>> resting_;  ///< the one that rests longest first
  bool is_closed_ = false;
  bool is_watching_ = false;
  loop::TaskGroup rhythm_;
};

}  // namespace qv_core::thumbs
