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

/// All that a child gets. It reads from the null device, and starts in this process's folder.
struct Launch {
  std::vector<std::string> command;  ///< begins with the program's path: nothing is looked up
  Environment environment;
  std::optional<int> output{};  ///< descriptors for its standard output and error; without one, the null device
  std::optional<int> errors{};
  std::vector<int> inherited{};  ///< the only other descriptors that it has, under the same numbers
  bool in_background = false;    ///< gets a processor when the core and its workers leave one

  /// Bytes that it can have, for one that opens a stranger's files. It leaves no copy of its memory on the disk either.
  std::optional<std::size_t> most_memory{};
};

/// A process that this one has started and alone may reap. Nothing here waits for it to end.
///
/// It leads a group of its own. So Ctrl-C in a terminal reaches the core alone, which then stops its workers in order;
/// and whatever the process has started, and hasn't sent off into a session of its own, ends with it.
///
/// The system kills it when the thread that started it is gone, even if that never had a chance to clean up. So the
/// thread must be the loop's, which lasts as long as the core. Programs that the process has started in turn end with
/// it then only if it has called `end_group_with_parent`.
class Child {
 public:
  /// Throws std::system_error for a program that can't be started, and leaves no process behind.
  explicit Child(const Launch& launch);
  Child(const Child&) = delete;
  Child& operator=(const Child&) = delete;
  ~Child() { kill(); }

  std::int64_t id() const { return id_; }

  /// A descriptor that becomes readable when the process ends. There is one to take.
  qv_sdk::platform::Descriptor take_ending() { return std::move(ending_); }

  /// Collects the exit code, if the process has ended.
  void reap();

  /// Nothing until the process is reaped. A negative code is the signal that ended it.
  std::optional<int> exit_code() const { return exit_code_; }

  /// For how long it has had a processor. Nothing once it has ended.
  std::chrono::nanoseconds worked() const;

  /// Whether somebody has ended it from outside, as a system does that shuts down. So its end says nothing of its work.
  bool was_ended() const;

  // A request to end, and the end, for the whole group. Both do nothing once it is reaped: its id may be a stranger's
  // by then.
  void terminate() const;
  void kill() const;

 private:
  void signal(int number) const;

  int id_ = 0;
  qv_sdk::platform::Descriptor ending_;
  std::optional<int> exit_code_;
};

/// For the main thread of a `Child` that runs code which may start programs: if its parent is killed, its whole group
/// ends, and not this process alone. A helper that a plug-in has started would else go on writing to a file beside the
/// next run's. In any other process, this does nothing.
void end_group_with_parent();

}  // namespace qv_core::platform
