#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "qv_core/platform/environment.hpp"
#include "qv_sdk/platform/descriptor.hpp"

namespace qv_core::platform {

/// How a child process is started. Its standard input is the null device, and its working folder is this process's.
struct Launch {
  std::vector<std::string> command;  ///< begins with the program's path, which isn't looked up on PATH
  Environment environment;
  std::optional<int> output{};  ///< descriptors for its standard output and error; without one, the null device
  std::optional<int> errors{};
  std::vector<int> inherited{};  ///< the only other descriptors that it inherits, with the same numbers
  bool in_background = false;    ///< runs at a low priority, behind the core and its workers

  /// Limit on its memory in bytes, for a program that opens a stranger's files. Such a program leaves no core dump.
  std::optional<std::size_t> max_memory{};
};

/// A child process, which only this object may reap, and which is killed with it. No member waits for its end.
///
/// The child leads a process group of its own. So Ctrl-C in a terminal reaches the core alone, which then stops its
/// workers in order. And the programs that the child has started end with it, unless they have left the group.
///
/// The system kills the child when the thread that started it ends, and so also if the core is killed. Start it on the
/// loop's thread, which lasts as long as the core. The programs that the child has started end with it then only if it
/// has called `end_group_with_parent`.
class Child {
 public:
  /// Throws std::system_error if the program can't be started, and leaves no process behind then.
  explicit Child(const Launch& launch);
  Child(const Child&) = delete;
  Child& operator=(const Child&) = delete;
  ~Child() { kill(); }

  std::int64_t id() const { return id_; }

  /// Returns a descriptor that becomes readable when the process ends. Call this once.
  qv_sdk::platform::Descriptor take_end_event() { return std::move(end_event_); }

  /// Collects the exit code, if the process has ended.
  void reap();

  /// Returns `std::nullopt` until the process is reaped. A negative code is the signal that ended it.
  std::optional<int> exit_code() const { return exit_code_; }

  /// Returns the processor time that the process has used, or 0 once it is reaped.
  std::chrono::nanoseconds cpu_time() const;

  /// Returns whether the exit code is that of a process which was ended from outside, as by a system that shuts down.
  /// Its end then says nothing about its work.
  bool was_killed() const;

  // Ask the whole group to end, or kill it. Do nothing once the process is reaped: another may have its id by then.
  void terminate() const;
  void kill() const;

 private:
  void signal(int number) const;

  int id_ = 0;
  qv_sdk::platform::Descriptor end_event_;
  std::optional<int> exit_code_;
};

/// Makes the whole group of this process end if its parent is killed, and not this process alone, and also when this
/// process ends itself by `std::quick_exit`. Otherwise a helper that a plug-in has started would go on writing to a
/// file beside the next run's.
///
/// Call this on the main thread of a `Child` that runs code which may start programs. Does nothing in other processes.
void end_group_with_parent();

}  // namespace qv_core::platform
