#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "qv_core/platform/child.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/task.hpp"

namespace qv_core::ipc {

inline constexpr RealSeconds SOFT_KILL_TIMEOUT{5.0};  ///< from the request to end to the kill
inline constexpr RealSeconds HARD_KILL_TIMEOUT{5.0};  ///< and from there until the process is given up on

/// A child process of the core, reaped by the loop as soon as it ends. Killed with this object, or when the core exits.
class ChildProcess {
 public:
  /// Throws as `platform::Child` does. `on_end` is called once the process is reaped, but not if this object is gone.
  ChildProcess(const loop::Executor& executor, const platform::Launch& launch, std::function<void()> on_end = {});
  ChildProcess(const ChildProcess&) = delete;
  ChildProcess& operator=(const ChildProcess&) = delete;
  ~ChildProcess();

  std::int64_t pid() const;

  /// Returns `std::nullopt` while the process runs; then its exit code, or minus the signal that ended it.
  std::optional<int> poll() const;

  /// See `platform::Child::was_killed`.
  bool was_killed() const;

  /// A limit for `loop::with_limit`: returns when the process has used `cpu_time` of processor time from now on. Throws
  /// std::runtime_error if that takes ten times as long: the process then waits for the machine, and isn't to blame.
  awaitable<void> until_cpu_used(RealSeconds cpu_time) const;

  /// Returns false if the process hasn't ended by the deadline.
  awaitable<bool> wait(loop::Deadline deadline);

  void terminate();
  void kill();

  /// For a process that not even a kill has ended. From then on, `wait` returns at once.
  void give_up() { is_given_up_ = true; }

 private:
  struct Reaper;

  std::shared_ptr<Reaper> reaper_;
  bool is_given_up_ = false;
};

/// Asks the process to end, and kills it if it hasn't after `soft_timeout`. Returns when it has ended, or
/// `HARD_KILL_TIMEOUT` after the kill: a process that hangs in a disk's driver can't be ended by anybody.
awaitable<void> force_kill_process(ChildProcess& process, RealSeconds soft_timeout = SOFT_KILL_TIMEOUT);

/// Thrown if somebody has ended a process before its time: a person, or the system where memory is short.
class ProcessKilled : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// The most that an outside program may use, since it opens a stranger's files.
struct Limits {
  std::size_t output;    ///< bytes
  std::size_t memory;    ///< bytes
  RealSeconds cpu_time;  ///< processor time
};

/// Runs a program at a low priority, and returns all that it writes to its standard output. Returns `std::nullopt` if
/// the program fails or exceeds a limit. It is killed then, and also if the caller is cancelled. Throws ProcessKilled,
/// and std::runtime_error if the program can't be started or the machine has no time for it.
awaitable<std::optional<std::string>> output_of(std::vector<std::string> command, Limits limits);

}  // namespace qv_core::ipc
