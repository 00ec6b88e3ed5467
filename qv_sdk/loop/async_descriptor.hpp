#pragma once

#include <functional>
#include <memory>

#include "qv_sdk/loop/awaitable.hpp"
#include "qv_sdk/platform/descriptor.hpp"

namespace qv_sdk::loop {

/// A non-blocking descriptor. The loop tells when it is readable or writable.
class AsyncDescriptor {
 public:
  AsyncDescriptor(const Executor& executor, platform::Descriptor descriptor);

  explicit operator bool() const { return state_ != nullptr; }

  // To be called only while this is open:
  const platform::Descriptor& descriptor() const;

  /// Calls `then` once, in a later iteration of the loop, unless this object is closed or destroyed by then. An error
  /// of the descriptor counts as readiness: the next read or write reports it.
  void when_readable(std::function<void()> then);
  void when_writable(std::function<void()> then);

  // Like the two above, for a task, which may be cancelled meanwhile. This object must outlive the wait.
  awaitable<void> until_readable();
  awaitable<void> until_writable();

  void close() { state_.reset(); }

 private:
  struct State;

  std::shared_ptr<State> state_;  ///< the only owner; waits hold weak references
};

}  // namespace qv_sdk::loop
