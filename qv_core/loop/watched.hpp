#pragma once

#include <functional>
#include <memory>

#include "qv_core/loop/task.hpp"
#include "qv_sdk/platform/descriptor.hpp"

namespace qv_core::loop {

/// A descriptor that never makes anybody wait: the loop tells when using it is worth another try.
class Watched {
 public:
  Watched(const Executor& executor, qv_sdk::platform::Descriptor descriptor);

  explicit operator bool() const { return open_ != nullptr; }

  /// These three are for one that is open.
  const qv_sdk::platform::Descriptor& descriptor() const;

  /// `then` is called once, on a later turn, unless this is closed or gone by that time.
  void when_readable(std::function<void()> then);
  void when_writable(std::function<void()> then);

  void close() { open_.reset(); }

 private:
  struct Open;

  std::shared_ptr<Open> open_;  ///< shared with nobody: waits only look whether it is still there
};

}  // namespace qv_core::loop
