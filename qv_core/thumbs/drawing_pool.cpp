/*
 * Hands each picture to a child process and keeps the process for the next one if the exchange
 * ends properly. `draw` takes a process from `idle_` or starts one, waits until it is ready, sends
 * the order and reads the result under a limit of processor time, then gives the process back.
 * While it draws, the process belongs to that call alone, so a failure or cancellation destroys
 * it. A background task ends processes that stay idle too long.
 */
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

class DrawingPool::DrawingProcess {
 public:
  explicit DrawingProcess(const loop::Executor& executor) : DrawingProcess(executor, Pipe(), Pipe()) {}

  /// Throws DrawingUnavailable if the process doesn't get ready.
  awaitable<void> start() {
    // The child sends `READY` once in its life, so a reused process must not wait for it again.
    if (!is_ready_ && co_await ipc::read_bytes(from_, READY.size()) != READY) {
      throw DrawingUnavailable("no process that draws pictures can be started");
    }
    is_ready_ = true;
  }

  awaitable<std::optional<pictures::DrawnPicture>> draw(const Source& source, pictures::Shape shape) {
    try {
      co_return co_await send_and_receive(source, shape);
    } catch (const std::system_error&) {  // a pipe is broken, since the process is gone  NOLINT(bugprone-empty-catch)
    }
    // A process that ended by itself is blamed on the picture. One that was killed, or hasn't
    // ended within the timeout, gives ProcessKilled, which `ThumbQueue` counts and retries.
    if (co_await process_.wait(loop::after(ipc::HARD_KILL_TIMEOUT)) && !process_.was_killed()) {
      throw PictureCrashed("the process that draws pictures has crashed");
    }
    throw ipc::ProcessKilled("the process that draws pictures was ended");
  }

  awaitable<void> until_cpu_limit() const { return process_.until_cpu_used(MAX_CPU_TIME); }

  bool is_running() const { return !process_.poll(); }

  ClockSeconds idle_since{};

 private:
  awaitable<std::optional<pictures::DrawnPicture>> send_and_receive(const Source& source, pictures::Shape shape) {
    const bool is_file = std::holds_alternative<std::filesystem::path>(source);
    const std::string_view content =
        is_file ? std::get<std::filesystem::path>(source).native() : std::get<std::string>(source);
    const DrawingOrder order{.shape = shape, .is_file = is_file, .size = content.size()};
    co_await ipc::write_bytes(to_, bytes_of(order));
    co_await ipc::write_bytes(to_, content);

    // A picture may have taken over the process, so nothing that it sends is trusted.
    DrawingResult result;
    // `read` throws if fewer bytes arrive, so the copy can't run past the end of the string.
    std::memcpy(&result, (co_await read(sizeof(result))).data(), sizeof(result));
    // The size is checked before anything of that length is read. A DRAWN result of 5,000,000
    // bytes exceeds the limit of 4,194,304, falls through to the last check and counts as a crash.
    if (result.outcome == DrawingResult::Outcome::DRAWN && result.size <= MAX_DRAWN_SIZE) {
      co_return pictures::DrawnPicture{co_await read(result.size), result.picture};
    }
    if (result.outcome == DrawingResult::Outcome::UNREADABLE) {
      throw DrawingUnavailable("the file can't be read");
    }
    if (result.outcome != DrawingResult::Outcome::NO_PICTURE) {
      throw PictureCrashed("the process that draws pictures talks nonsense");
    }
    co_return std::nullopt;
  }

  // The child's two ends stay in the parameters and go away with them, so this object keeps just
  // the core's ends.
  DrawingProcess(const loop::Executor& executor, Pipe to_child, Pipe from_child)
      : process_(executor,
                 {.command = {executable(), std::string(DRAW_PICTURES), std::to_string(to_child.reading.number()),
                              std::to_string(from_child.writing.number())},
                  .environment = platform::own_environment(),
                  .inherited = {to_child.reading.number(), from_child.writing.number()},
                  .in_background = true,
                  .max_memory = MAX_MEMORY}),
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
  loop::AsyncDescriptor to_;
  loop::AsyncDescriptor from_;
  bool is_ready_ = false;
};

DrawingPool::DrawingPool(loop::Executor executor, qv_sdk::Clock& clock)
    : executor_(std::move(executor)), clock_(clock), idle_watch_(executor_, "the drawing of pictures") {}

DrawingPool::~DrawingPool() = default;

awaitable<std::optional<pictures::DrawnPicture>> DrawingPool::draw(Source source, pictures::Shape shape) {
  std::unique_ptr<DrawingProcess> process = acquire();
  if (!co_await loop::with_timeout(process->start(), START_TIMEOUT)) {
    throw DrawingUnavailable("a process that draws pictures doesn't get ready");
  }
  // Processor time is measured, not elapsed time, so a busy machine isn't held against the
  // picture. An empty outer optional means that the limit came first; an empty inner one means
  // that there is no picture.
  auto drawn = co_await loop::with_limit(process->draw(source, shape), process->until_cpu_limit());
  if (!drawn) {
    throw PictureCrashed("the process that draws pictures finds no end");
  }
  release(std::move(process));
  co_return *std::move(drawn);
}

std::unique_ptr<DrawingPool::DrawingProcess> DrawingPool::acquire() {
  if (is_closed_) {
    throw DrawingUnavailable("no more pictures are drawn");
  }
  // A process may have died while idle, and would otherwise fail the next picture.
  std::erase_if(idle_, [](const auto& process) { return !process->is_running(); });
  if (idle_.empty()) {
    try {
      return std::make_unique<DrawingProcess>(executor_);
    } catch (const std::system_error& error) {
      throw DrawingUnavailable(error.what());
    }
  }
  // Taking the most recently used process lets those at the front grow old enough to be ended.
  std::unique_ptr<DrawingProcess> process = std::move(idle_.back());
  idle_.pop_back();
  return process;
}

void DrawingPool::release(std::unique_ptr<DrawingProcess> process) {
  if (is_closed_) {
    return;
  }
  process->idle_since = clock_.monotonic();
  idle_.push_back(std::move(process));
  if (!std::exchange(is_watching_, true)) {
    idle_watch_.start(end_idle_processes());
  }
}

awaitable<void> DrawingPool::end_idle_processes() {
  while (!idle_.empty()) {
    // The front is looked up anew after each sleep, since `acquire` may have taken it meanwhile.
    // If it has been idle for 45 of 60 seconds, the next sleep lasts 15.
    const ClockSeconds idle_time = clock_.monotonic() - idle_.front()->idle_since;
    if (idle_time >= MAX_IDLE_TIME) {
      idle_.erase(idle_.begin());
    } else {
      co_await clock_.sleep(MAX_IDLE_TIME - idle_time);
    }
  }
  is_watching_ = false;
}

awaitable<void> DrawingPool::close() {
  // This is no coroutine, so the pool is closed at the call itself, before the result is awaited.
  // A busy process is then destroyed in `release`.
  is_closed_ = true;
  idle_.clear();
  return loop::stop_background(idle_watch_);
}

}  // namespace qv_core::thumbs
