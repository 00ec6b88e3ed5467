#include "qv_core/ipc/start_slot.hpp"

#include <algorithm>
#include <list>
#include <thread>

namespace qv_core::ipc {
namespace {

// One of each per thread, and so per loop.
thread_local std::list<const StartSlot*> taken;  ///< the oldest first
thread_local loop::Condition freeing;

}  // namespace

std::size_t StartSlot::count() {
  static const std::size_t slots = std::clamp(std::thread::hardware_concurrency() / 2, 1U, 8U);
  return slots;
}

StartSlot::~StartSlot() {
  if (taken.remove(this) > 0) {
    freeing.notify();
  }
}

awaitable<void> StartSlot::acquire() {
  const auto is_one_free = [] {
    taken.remove_if([](const StartSlot* slot) { return slot->lapses_ <= loop::now(); });
    return taken.size() < count();
  };
  while (!is_one_free()) {
    co_await freeing.wait(is_one_free, taken.front()->lapses_);
  }
  lapses_ = loop::now() + MAX_TIME;
  taken.push_back(this);
}

}  // namespace qv_core::ipc
