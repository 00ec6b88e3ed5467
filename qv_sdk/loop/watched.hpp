#pragma once

#include <functional>
#include <memory>

#include "qv_sdk/loop/awaitable.hpp"
#include "qv_sdk/platform/descriptor.hpp"

namespace qv_sdk::loop {

/// A descriptor that never makes anybody wait: the loop tells when using it is worth another try.
class Watched {
 public:
  Watched(const Executor& executor, platform::Descriptor descriptor);

  explicit operator bool() const { return open_ != nullptr; }

  // The descriptor and the two waits may be asked for only while it is open.
  const platform::Descriptor& descriptor() const;

  /// `then` is called once, on a later turn, unless this is closed or gone by that time.
  void when_readable(std::function<void()> then);
  void when_writable(std::function<void()> then);

  // The same for a task, which may be cancelled meanwhile. This object must outlive the wait.
  awaitable<void> until_readable();
  awaitable<void> until_writable();

  void close() { open_.reset(); }

 private:
  struct Open;

  std::shared_ptr<Open> open_;  ///< shared with nobody: waits only look whether it is still there
};

}  // namespace qv_sdk::loop
