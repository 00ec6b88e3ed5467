#pragma once

#include <cstdint>
#include <mutex>
#include <stdexcept>

#include "qv_sdk/platform/process.hpp"

/// For what a plug-in may use in a child that it has forked. Such a child lacks our threads, and a lock that one of
/// them held stays locked in it for ever.
namespace qv_sdk {

/// Remembers the process in which this object was made.
class ForkCheck {
 public:
  bool is_in_a_fork() const { return platform::fork_count() != fork_count_; }

  /// Throws std::logic_error in a child that was forked since.
  void refuse_in_a_fork() const {
    if (is_in_a_fork()) {
      throw std::logic_error("a forked child can't reach the core; hand its results back to the plug-in's own process");
    }
  }

 private:
  const std::uint64_t fork_count_ = platform::fork_count();
};

/// A mutex that throws std::logic_error in a forked child, where it might never come free.
class ForkCheckedMutex {
 public:
  void lock() {
    process_.refuse_in_a_fork();
    mutex_.lock();
  }
  void unlock() { mutex_.unlock(); }

 private:
  const ForkCheck process_;
  std::mutex mutex_;
};

}  // namespace qv_sdk
