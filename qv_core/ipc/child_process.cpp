/*
 * Starts child processes, reaps them from the loop, and waits for or kills them. The state sits in
 * a shared `Reaper`, which the callback on the end event holds too, so it can outlive its
 * `ChildProcess`. `output_of` builds on this: it races the reading of a program's output against
 * its processor time.
 */
#include "qv_core/ipc/child_process.hpp"

#include <algorithm>
#include <boost/asio/this_coro.hpp>
#include <stdexcept>

#include "qv_core/ipc/bytes.hpp"
#include "qv_core/platform/process.hpp"
#include "qv_sdk/loop/async_descriptor.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/platform/pipe.hpp"

namespace qv_core::ipc {

/// Keeps itself alive until the process has ended, so that one whose owner is gone leaves no zombie.
struct ChildProcess::Reaper : std::enable_shared_from_this<Reaper> {
  Reaper(const loop::Executor& executor, const platform::Launch& launch, std::function<void()> callback)
      : child(launch), end_event(executor, child.take_end_event()), on_end(std::move(callback)) {}

  // Needs a `shared_ptr` that owns this object already, so the constructor of `Reaper` can't call
  // it; `ChildProcess` does so afterwards.
  void watch() {
    end_event.when_readable([self = shared_from_this()] { self->reap(); });
  }

  void reap() {
    child.reap();
    // Without an exit code the process isn't reaped yet, so the callback is registered anew.
    if (!child.exit_code()) {
      watch();
      return;
    }
    end_event.close();
    ended.notify();
    // Emptied before the call, so that the callback can't run twice.
    if (const auto callback = std::exchange(on_end, nullptr)) {
      callback();
    }
  }

  platform::Child child;
  loop::AsyncDescriptor end_event;
  std::function<void()> on_end;
  loop::Condition ended;
};

ChildProcess::ChildProcess(const loop::Executor& executor, const platform::Launch& launch, std::function<void()> on_end)
    : reaper_(std::make_shared<Reaper>(executor, launch, std::move(on_end))) {
  reaper_->watch();
}

ChildProcess::~ChildProcess() {
  // Comes first, since the reaper lives on after the kill and would otherwise call back an owner
  // that is gone.
  reaper_->on_end = nullptr;
  kill();
}

std::int64_t ChildProcess::pid() const { return reaper_->child.id(); }

std::optional<int> ChildProcess::poll() const { return reaper_->child.exit_code(); }

bool ChildProcess::was_killed() const { return reaper_->child.was_killed(); }

awaitable<void> ChildProcess::until_cpu_used(RealSeconds cpu_time) const {
  constexpr RealSeconds MIN_SLEEP{0.1};
  const RealSeconds end = reaper_->child.cpu_time() + cpu_time;
  const loop::Deadline deadline = loop::after(10 * cpu_time);
  // With `cpu_time` = 2 s, the first sleep takes 2 s; if the process has used 0.5 s by then, the
  // next takes 1.5 s. `MIN_SLEEP` keeps tiny remainders from turning this into a busy loop. The
  // check after 20 s of real time throws.
  for (RealSeconds left = cpu_time; left.count() > 0; left = end - reaper_->child.cpu_time()) {
    if (loop::now() >= deadline) {
      throw std::runtime_error("a process gets neither processor nor data");
    }
    co_await loop::sleep(std::max(left, MIN_SLEEP));
  }
}

awaitable<bool> ChildProcess::wait(loop::Deadline deadline) {
  // After `give_up` the deadline is now, so the result just tells whether the process has ended.
  return reaper_->ended.wait([this] { return poll().has_value(); }, is_given_up_ ? loop::now() : deadline);
}

void ChildProcess::terminate() { reaper_->child.terminate(); }

void ChildProcess::kill() { reaper_->child.kill(); }

awaitable<void> force_kill_process(ChildProcess& process, RealSeconds soft_timeout) {
  process.terminate();
  if (!co_await process.wait(loop::after(soft_timeout))) {
    process.kill();
    if (!co_await process.wait(loop::after(HARD_KILL_TIMEOUT))) {
      process.give_up();
    }
  }
}

awaitable<std::optional<std::string>> output_of(std::vector<std::string> command, Limits limits) {
  const loop::Executor executor = co_await boost::asio::this_coro::executor;
  std::optional<qv_sdk::platform::Pipe> pipe(std::in_place);
  ChildProcess process(executor, {.command = std::move(command),
                                  .environment = platform::own_environment(),
                                  .output = pipe->writing.number(),
                                  .in_background = true,
                                  .max_memory = limits.memory});
  loop::AsyncDescriptor output(executor, std::move(pipe->reading));
  pipe.reset();  // closes the core's copy of the writing end; with it open, `output` would never end
  // One byte more than allowed tells a full output from an excessive one: with a limit of 1000,
  // 1000 bytes pass and 1001 fail.
  auto text = co_await loop::with_limit(read_bytes(output, limits.output + 1), process.until_cpu_used(limits.cpu_time));
  // A program may close its output before it exits, hence the wait. Returning here destroys
  // `process`, which kills it.
  if (!text || text->size() > limits.output || !co_await process.wait(loop::after(HARD_KILL_TIMEOUT))) {
    co_return std::nullopt;
  }
  if (process.was_killed()) {
    throw ProcessKilled("the program was ended before its time");
  }
  co_return process.poll() == 0 ? std::move(text) : std::nullopt;
}

}  // namespace qv_core::ipc
