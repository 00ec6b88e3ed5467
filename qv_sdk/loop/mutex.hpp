#pragma once

#include <list>

#include "qv_sdk/loop/condition.hpp"

namespace qv_sdk::loop {

/// A mutex for the tasks of one loop, which get it in the order in which they came:
///
///   const Mutex::Lock lock(mutex);
///   co_await lock.acquire();
class Mutex {
 public:
  /// Queues for the mutex when it is made, and owns it once `acquire` has returned true. Releases it, or leaves the
  /// queue, when it is destroyed.
  class Lock {
   public:
    explicit Lock(Mutex& mutex) : mutex_(mutex), position_(mutex.queue_.insert(mutex.queue_.end(), this)) {}
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;
    ~Lock() {
      mutex_.queue_.erase(position_);
      mutex_.released_.notify();
    }

    /// Returns false if the mutex isn't free by the deadline.
    awaitable<bool> acquire(Deadline deadline = NEVER) const {
      return mutex_.released_.wait([this] { return mutex_.queue_.front() == this; }, deadline);
    }

   private:
    Mutex& mutex_;
    std::list<const Lock*>::iterator position_;
  };

 private:
  std::list<const Lock*> queue_;
  Condition released_;
};

}  // namespace qv_sdk::loop
