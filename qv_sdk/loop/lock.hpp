#pragma once

#include <list>

#include "qv_sdk/loop/condition.hpp"

namespace qv_sdk::loop {

/// A mutex for the tasks of one loop, which get it in the order in which they came:
///
///   const Lock::Turn turn(lock);
///   co_await turn.comes();
class Lock {
 public:
  /// A place in the queue, and the lock itself once `comes` has returned. Given back by the destructor.
  class Turn {
   public:
    explicit Turn(Lock& lock) : lock_(lock), place_(lock.line_.insert(lock.line_.end(), this)) {}
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;
    ~Turn() {
      lock_.line_.erase(place_);
      lock_.moved_.notify();
    }

    /// Waits for the lock. Returns false if it isn't free by the deadline.
    awaitable<bool> comes(Deadline deadline = NEVER) const {
      return lock_.moved_.wait([this] { return lock_.line_.front() == this; }, deadline);
    }

   private:
    Lock& lock_;
    std::list<const Turn*>::iterator place_;
  };

 private:
  std::list<const Turn*> line_;
  Condition moved_;
};

}  // namespace qv_sdk::loop
