#pragma once

#include <condition_variable>
#include <mutex>

#include "qv_sdk/support/real_time.hpp"

namespace qv_sdk {

/// Something that one thread says and others wait for.
class Flag {
 public:
  void set() {
    const std::lock_guard lock(mutex_);
    is_set_ = true;
    changed_.notify_all();
  }

  /// Whether the flag is set, or was before the time ran out.
  bool wait(RealSeconds most) const {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, to_duration(most), [this] { return is_set_; });
  }

 private:
  mutable std::mutex mutex_;
  mutable std::condition_variable changed_;
  bool is_set_ = false;
};

}  // namespace qv_sdk
