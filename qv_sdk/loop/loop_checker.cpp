/*
 * Tracks which loops run in the process, so that misuse of a loop's objects can be detected.
 * `RunningLoop` gives each loop a number, held in a shared set under a mutex and in a
 * thread-local. `LoopChecker` compares the number that an object has stored with the thread's
 * number and, if needed, with the set.
 */
#include "qv_sdk/loop/loop_checker.hpp"

#ifndef NDEBUG

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <set>
#include <utility>

namespace qv_sdk::loop {
namespace {

/// The loops that run in this process, numbered from 1.
struct Loops {
  std::mutex mutex;
  std::set<std::uint64_t> running{};
  std::uint64_t last = 0;
};

/// Never destroyed, since a loop may still run when the process exits.
Loops& loops() {
  static Loops* const all = new Loops();
  return *all;
}

// Is 0 while this thread runs no loop. Numbers start at 1, so 0 is never in the set.
thread_local std::uint64_t this_threads_loop = 0;

bool is_running(std::uint64_t loop) {
  const std::lock_guard lock(loops().mutex);
  return loops().running.contains(loop);
}

[[noreturn]] void abort_since(std::string_view object, const char* is_misused) {
  std::fprintf(stderr, "%.*s %s\n", static_cast<int>(object.size()), object.data(), is_misused);
  std::abort();
}

}  // namespace

RunningLoop::RunningLoop() {
  const std::lock_guard lock(loops().mutex);
  this_threads_loop = ++loops().last;
  loops().running.insert(this_threads_loop);
}

void RunningLoop::end() const {
  const std::lock_guard lock(loops().mutex);
  // May run twice, by an explicit call and by the destructor: the second time it erases 0, which
  // changes nothing.
  loops().running.erase(std::exchange(this_threads_loop, 0));
}

void LoopChecker::check_thread(std::string_view object) const {
  const std::uint64_t loop = loop_;
  if (loop == this_threads_loop) {
    return;
  }
  if (is_running(loop)) {
    abort_since(object, "belongs to the loop of another thread");
  }
  // Reached if the object has no loop or its loop has ended. With 1 stored, loop 1 ended and this
  // thread running loop 2, it stores 2.
  loop_ = this_threads_loop;
}

void LoopChecker::check_idle(bool is_idle, std::string_view object) const {
  if (!is_idle && is_running(loop_)) {
    abort_since(object, "is destroyed while it is busy");
  }
}

}  // namespace qv_sdk::loop

#endif
