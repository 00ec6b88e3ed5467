#include "qv_core/ipc/child_process.hpp"

#include <algorithm>
#include <stdexcept>

#include "qv_sdk/loop/watched.hpp"

namespace qv_core::ipc {

/// Keeps itself alive until the process has ended, so that one whose owner is gone leaves no zombie.
struct ChildProcess::Reaper : std::enable_shared_from_this<Reaper> {
  Reaper(const loop::Executor& executor, const platform::Launch& launch, std::function<void()> callback)
      : child(launch), ending(executor, child.take_ending()), on_end(std::move(callback)) {}

  void watch() {
    ending.when_readable([self = shared_from_this()] { self->reap(); });
  }

  void reap() {
    child.reap();
    if (!child.exit_code()) {
      watch();
      return;
    }
    ending.close();
    ended.notify();
    if (const auto callback = std::exchange(on_end, nullptr)) {
      callback();
    }
  }

  platform::Child child;
  loop::Watched ending;
  std::function<void()> on_end;
  loop::Condition ended;
};

ChildProcess::ChildProcess(const loop::Executor& executor, const platform::Launch& launch, std::function<void()> on_end)
    : reaper_(std::make_shared<Reaper>(executor, launch, std::move(on_end))) {
  reaper_->watch();
}

ChildProcess::~ChildProcess() {
  reaper_->on_end = nullptr;
  kill();
}

std::int64_t ChildProcess::pid() const { return reaper_->child.id(); }

std::optional<int> ChildProcess::poll() const { return reaper_->child.exit_code(); }

bool ChildProcess::was_ended() const { return reaper_->child.was_ended(); }

awaitable<void> ChildProcess::worn_out(RealSeconds work) const {
  constexpr RealSeconds SHORTEST_NAP{0.1};
  const RealSeconds end = reaper_->child.worked() + work;
  const loop::Deadline deadline = loop::after(10 * work);
  for (RealSeconds left = work; left.count() > 0; left = end - reaper_->child.worked()) {
    if (loop::now() >= deadline) {
      throw std::runtime_error("a process gets neither processor nor data");
    }
    co_await loop::sleep(std::max(left, SHORTEST_NAP));
  }
}

awaitable<bool> ChildProcess::wait(loop::Deadline deadline) {
  return reaper_->ended.wait([this] { return poll().has_value(); }, deadline);
}

void ChildProcess::terminate() { reaper_->child.terminate(); }

void ChildProcess::kill() { reaper_->child.kill(); }

awaitable<void> force_kill_process(ChildProcess& process, RealSeconds soft) {
  process.terminate();
  if (!co_await process.wait(loop::after(soft))) {
    process.kill();
    co_await process.wait(loop::after(HARD_KILL_TIMEOUT));
  }
}

}  // namespace qv_core::ipc
