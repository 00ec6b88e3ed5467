#pragma once

#include <chrono>
#include <cstddef>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/condition.hpp"

namespace qv_core::ipc {

/// One of the few slots for workers that start at the same time, free again when this object is destroyed.
///
/// Starting a process blocks the loop until the system has found the child a processor. That takes a millisecond while
/// one is free, and a quarter of a second behind a hundred interpreters that all load at once. Workers that start a few
/// at a time are ready no later.
class StartSlot {
 public:
  /// A slot counts as taken no longer than this, so a worker that hangs before its handshake holds up no other.
  static constexpr std::chrono::milliseconds MAX_TIME{200};

  /// Returns how many slots there are on this machine.
  static std::size_t count();

  StartSlot() = default;
  StartSlot(const StartSlot&) = delete;
  StartSlot& operator=(const StartSlot&) = delete;
  ~StartSlot();

  /// Waits until a slot is free, and takes it. Call this once for each object.
  awaitable<void> acquire();

 private:
  loop::Deadline expires_ = loop::NEVER;
};

}  // namespace qv_core::ipc
