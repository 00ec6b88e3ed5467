/*
 * Keeps one current worker for each plug-in id and ends replaced ones in the background. When a
 * manifest has changed, the old worker is handed over and moves to `retired_`, where a task in
 * `retirements_` stops it once it is idle. `stop_all` covers both containers, and `close` first
 * takes from the current workers the right to start processes.
 */
#include "qv_core/plugins/tool_workers.hpp"

#include <algorithm>
#include <iterator>
#include <vector>

#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::plugins {
namespace {

constexpr qv_sdk::Logger LOG("qv_core.plugins.tool_worker");

awaitable<void> stop(std::shared_ptr<ToolWorker> worker) {
  // Failures are logged here, so that one worker that can't be stopped doesn't fail the joint wait
  // in `stop_all`.
  try {
    co_await worker->stop();
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).warning("tool worker of {} could not be stopped", worker->manifest()->id);
  }
}

}  // namespace

std::shared_ptr<ToolWorker> ToolWorkers::of(const Plugin& plugin) {
  std::shared_ptr<ToolWorker>& worker = workers_[plugin->id];
  if (!worker) {
    worker = make_(plugin);
    if (is_closed_) {
      worker->hand_over(nullptr);
    }
  }
  return worker;
}

void ToolWorkers::retire_changed(const std::function<Plugin(std::string_view)>& current) {
  for (auto next = workers_.begin(); next != workers_.end();) {
    // Steps on before the entry may be erased, which would invalidate its iterator.
    const auto entry = next++;
    const std::shared_ptr<ToolWorker> worker = entry->second;
    const Plugin now = current(entry->first);
    if (now && *now == *worker->manifest()) {
      continue;
    }
    const std::shared_ptr<ToolWorker> successor = now ? make_(now) : nullptr;
    worker->hand_over(successor);
    // The task keeps the list iterator, which stays valid while other workers come and go.
    retirements_.start(stop_retired(retired_.insert(retired_.end(), worker)));
    if (successor) {
      entry->second = successor;
    } else {
      workers_.erase(entry);
    }
  }
}

awaitable<void> ToolWorkers::stop_retired(std::list<std::shared_ptr<ToolWorker>>::iterator retired) {
  co_await (*retired)->stop_when_idle();
  retired_.erase(retired);
}

awaitable<void> ToolWorkers::stop_all() {
  // Each coroutine gets its own pointer to its worker, so the containers may change while it
  // waits.
  std::vector<awaitable<void>> stops;
  std::ranges::transform(workers_, std::back_inserter(stops), [](const auto& entry) { return stop(entry.second); });
  std::ranges::transform(retired_, std::back_inserter(stops), stop);
  co_await loop::when_all(std::move(stops));
}

awaitable<void> ToolWorkers::close() {
  is_closed_ = true;
  closing_.notify();
  // Comes before the stopping, or a queued request could start a new process right after.
  for (const auto& [id, worker] : workers_) {
    worker->hand_over(nullptr);
  }
  co_await stop_all();
  co_await loop::stop_background(retirements_);
}

awaitable<void> ToolWorkers::until_closed() {
  co_await closing_.wait([this] { return is_closed_; });
}

}  // namespace qv_core::plugins
