#include "qv_core/thumbs/drawing_pool.hpp"

#include <cstring>
#include <system_error>

#include "qv_core/frozen.hpp"
#include "qv_core/ipc/bytes.hpp"
#include "qv_core/ipc/child_process.hpp"
#include "qv_core/platform/process.hpp"
#include "qv_core/thumbs/drawing.hpp"
#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/platform/pipe.hpp"

namespace qv_core::thumbs {

using qv_sdk::platform::Pipe;

class DrawingPool::Drawer {
 public:
  explicit Drawer(const loop::Executor& executor) : Drawer(executor, Pipe(), Pipe()) {}

  /// Throws Unreachable if the process doesn't get ready.
  awaitable<void> start() {
    if (!is_ready_ && co_await ipc::read_bytes(from_, READY.size()) != READY) {
      throw Unreachable("no process that draws pictures can be started");
    }
    is_ready_ = true;
  }

  awaitable<std::optional<pictures::Drawn>> draw(const Source& source, pictures::Shape shape) {
    try {
      co_return co_await converse(source, shape);
    } catch (const std::system_error&) {  // a pipe is broken, since the process is gone  NOLINT(bugprone-empty-catch)
    }
    if (co_await process_.wait(loop::after(ipc::HARD_KILL_TIMEOUT)) && !process_.was_ended()) {
      throw Deadly("the process that draws pictures has crashed");
    }
    throw ipc::EndedEarly("the process that draws pictures was ended");
  }

  awaitable<void> worn_out() const { return process_.worn_out(MOST_WORK); }

  bool is_there() const { return !process_.poll(); }

  ClockSeconds resting_since{};

 private:
  awaitable<std::optional<pictures::Drawn>> converse(const Source& source, pictures::Shape shape) {
    const bool is_file = std::holds_alternative<std::filesystem::path>(source);
    const std::string_view content =
        is_file ? std::get<std::filesystem::path>(source).native() : std::get<std::string>(source);
    const DrawingOrder order{.shape = shape, .is_file = is_file, .size = content.size()};
    co_await ipc::write_bytes(to_, bytes_of(order));
    co_await ipc::write_bytes(to_, content);

    // A picture may have taken over the process, so nothing that it sends is trusted.
    DrawingResult result;
    std::memcpy(&result, (co_await read(sizeof(result))).data(), sizeof(result));
    if (result.outcome == DrawingResult::Outcome::DRAWN && result.size <= LARGEST_DRAWN) {
      co_return pictures::Drawn{co_await read(result.size), result.picture};
    }
    if (result.outcome == DrawingResult::Outcome::UNREADABLE) {
      throw Unreachable("the file can't be read");
    }
    if (result.outcome != DrawingResult::Outcome::NO_PICTURE) {
      throw Deadly("the process that draws pictures talks nonsense");
    }
    co_return std::nullopt;
  }

  Drawer(const loop::Executor& executor, Pipe to_child, Pipe from_child)
      : process_(executor,
                 {.command = {executable(), std::string(DRAW_PICTURES), std::to_string(to_child.reading.number()),
                              std::to_string(from_child.writing.number())},
                  .environment = platform::own_environment(),
                  .inherited = {to_child.reading.number(), from_child.writing.number()},
                  .in_background = true,
                  .most_memory = MOST_MEMORY}),
        to_(executor, std::move(to_child.writing)),
        from_(executor, std::move(from_child.reading)) {}

  awaitable<std::string> read(std::size_t size) {
    std::string bytes = co_await ipc::read_bytes(from_, size);
    if (bytes.size() < size) {
      throw std::system_error(std::make_error_code(std::errc::broken_pipe));
    }
    co_return bytes;
  }

  ipc::ChildProcess process_;
  loop::Watched to_;
  loop::Watched from_;
  bool is_ready_ = false;
};

DrawingPool::DrawingPool(loop::Executor executor, qv_sdk::Clock& clock)
    : executor_(std::move(executor)), clock_(clock), rhythm_(executor_, "the drawing of pictures") {}

DrawingPool::~DrawingPool() = default;

awaitable<std::optional<pictures::Drawn>> DrawingPool::draw(Source source, pictures::Shape shape) {
  std::unique_ptr<Drawer> drawer = borrow();
  if (!co_await loop::with_limit(drawer->start(), LONGEST_START)) {
    throw Unreachable("a process that draws pictures doesn't get ready");
  }
  auto drawn = co_await loop::with_limit(drawer->draw(source, shape), drawer->worn_out());
  if (!drawn) {
    throw Deadly("the process that draws pictures finds no end");
  }
  give_back(std::move(drawer));
  co_return *std::move(drawn);
}

std::unique_ptr<DrawingPool::Drawer> DrawingPool::borrow() {
  if (is_closed_) {
    throw Unreachable("no more pictures are drawn");
  }
  std::erase_if(resting_, [](const auto& drawer) { return !drawer->is_there(); });
  if (resting_.empty()) {
    try {
      return std::make_unique<Drawer>(executor_);
    } catch (const std::system_error& error) {
      throw Unreachable(error.what());
    }
  }
  std::unique_ptr<Drawer> drawer = std::move(resting_.back());
  resting_.pop_back();
  return drawer;
}

void DrawingPool::give_back(std::unique_ptr<Drawer> drawer) {
  if (is_closed_) {
    return;
  }
  drawer->resting_since = clock_.monotonic();
  resting_.push_back(std::move(drawer));
  if (!std::exchange(is_watching_, true)) {
    rhythm_.start(end_the_idle());
  }
}

awaitable<void> DrawingPool::end_the_idle() {
  while (!resting_.empty()) {
    const ClockSeconds rest = clock_.monotonic() - resting_.front()->resting_since;
    if (rest >= LONGEST_REST) {
      resting_.erase(resting_.begin());
    } else {
      co_await clock_.sleep(LONGEST_REST - rest);
    }
  }
  is_watching_ = false;
}

awaitable<void> DrawingPool::close() {
  is_closed_ = true;
  resting_.clear();
  return loop::stop_background(rhythm_);
}

}  // namespace qv_core::thumbs
