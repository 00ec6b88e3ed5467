#pragma once

#include <string_view>

#ifndef NDEBUG
#include <atomic>
#include <cstdint>
#endif

/// Checks the rules of the loop while the program runs, where `assert` would work, as in the sanitized build. Breaking
/// one aborts the process with a sentence that names the object. Elsewhere these classes are empty, and their functions
/// do nothing.
namespace qv_sdk::loop {

#ifdef NDEBUG

struct RunningLoop {
  void end() const {}
};

struct LoopChecker {
  void check_thread(std::string_view /*object*/) const {}
  void check_idle(bool /*is_idle*/, std::string_view /*object*/) const {}
};

#else

/// Marks this thread as the one that runs a loop, from the constructor until `end`.
class RunningLoop {
 public:
  RunningLoop();
  RunningLoop(const RunningLoop&) = delete;
  RunningLoop& operator=(const RunningLoop&) = delete;
  ~RunningLoop() { end(); }

  /// From now on any thread may use the loop's objects, and they may be destroyed while they are busy.
  void end() const;
};

/// A member of an object that only its loop's thread may use. The object belongs to the first loop on whose thread
/// `check_thread` is called, until that loop has ended.
class LoopChecker {
 public:
  /// Aborts if the object belongs to the loop of another thread. If it belongs to none, this thread's loop gets it.
  void check_thread(std::string_view object) const;

  /// For a destructor. Aborts if the object is busy although its loop still runs.
  void check_idle(bool is_idle, std::string_view object) const;

 private:
  mutable std::atomic<std::uint64_t> loop_ = 0;  ///< the number of a loop, or 0
};

#endif

}  // namespace qv_sdk::loop
