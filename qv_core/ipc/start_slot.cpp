#include "qv_core/ipc/start_slot.hpp"

#include <algorithm>
#include <list>
#include <thread>

namespace qv_core::ipc {
namespace {

// One of each per thread, and so per loop.
thread_local std::list<const StartSlot*> taken_slots;  ///< the oldest first
thread_local loop::Condition slot_freed;

}  // namespace

std::size_t StartSlot::count() {
  static const std::size_t slots = std::clamp(std::thread::hardware_concurrency() / 2, 1U, 8U);
  return slots;
}

StartSlot::~StartSlot() {
  if (taken_slots.remove(this) > 0) {
    slot_freed.notify();
  }
}

awaitable<void> StartSlot::acquire() {
  const auto is_one_free = [] {
    taken_slots.remove_if([](const StartSlot* slot) { return slot->expires_ <= loop::now(); });
    return taken_slots.size() < count();
  };
  while (!is_one_free()) {
    co_await slot_freed.wait(is_one_free, taken_slots.front()->expires_);
  }
  expires_ = loop::now() + MAX_TIME;
  taken_slots.push_back(this);
}

}  // namespace qv_core::ipc
