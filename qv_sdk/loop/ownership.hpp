#pragma once

#include <string_view>

#ifndef NDEBUG
#include <atomic>
#include <cstdint>
#endif

/// The rules of the loop, as far as a program can check them while it runs. That happens only where `assert` would
/// work, as in the sanitized build: a broken rule aborts the process with a sentence that names it. Elsewhere these
/// classes are empty, and their functions do nothing.
namespace qv_sdk::loop {

#ifdef NDEBUG

struct RunningLoop {
  void end() const {}
};

struct Ownership {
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

  /// From now on the loop's objects belong to nobody, and may be destroyed busy.
  void end() const;
};

/// A member of an object that belongs to a loop: to the first one whose thread uses it, until that loop has ended. A
/// copy belongs to nobody yet.
class Ownership {
 public:
  Ownership() = default;
  Ownership(const Ownership& /*other*/) : Ownership() {}
  Ownership& operator=(const Ownership& /*other*/) { return *this; }
  ~Ownership() = default;

  /// Aborts if the object belongs to the loop of another thread.
  void check_thread(std::string_view object) const;

  /// For a destructor. Aborts if the object is busy although its loop still runs.
  void check_idle(bool is_idle, std::string_view object) const;

 private:
  mutable std::atomic<std::uint64_t> loop_ = 0;  ///< the number of a loop, or 0
};

#endif

}  // namespace qv_sdk::loop
