/*
 * Thin wrappers around the POSIX and glibc calls for processes, forks and thread names.
 */
#include <pthread.h>
#include <unistd.h>

#include "qv_sdk/platform/process.hpp"

namespace qv_sdk::platform {

std::int64_t process_id() { return getpid(); }

std::uint64_t fork_count() {
  static std::uint64_t count = 0;  // a child has one thread when it counts
  // Registered once, by the first call, so earlier forks aren't counted. A child of a process at 0
  // then reads 1, and its own child 2.
  [[maybe_unused]] static const int counting = pthread_atfork(nullptr, nullptr, [] { ++count; });
  return count;
}

void watch_forks(void (*before)(), void (*after_in_parent)(), void (*after_in_child)()) {
  pthread_atfork(before, after_in_parent, after_in_child);
}

void name_this_thread(const char* name) { pthread_setname_np(pthread_self(), name); }

}  // namespace qv_sdk::platform
