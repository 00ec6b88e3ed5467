#pragma once

#include <condition_variable>
#include <mutex>

#include "qv_sdk/support/real_time.hpp"

namespace qv_sdk {

/// A flag that one thread sets and others wait for.
class Notification {
 public:
  void notify() {
    const std::lock_guard lock(mutex_);
    is_notified_ = true;
    changed_.notify_all();
  }

  /// Blocks until the flag is set, for at most this long. Returns whether it is.
  bool wait(RealSeconds timeout) const {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, to_duration(timeout), [this] { return is_notified_; });
  }
  void wait() const {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return is_notified_; });
  }

 private:
  mutable std::mutex mutex_;
  mutable std::condition_variable changed_;
  bool is_notified_ = false;
};

}  // namespace qv_sdk
