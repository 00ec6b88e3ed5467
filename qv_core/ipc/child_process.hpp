#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "qv_core/platform/child.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/task.hpp"

namespace qv_core::ipc {

inline constexpr RealSeconds SOFT_KILL_TIMEOUT{5.0};  ///< from the request to end to the kill
inline constexpr RealSeconds HARD_KILL_TIMEOUT{5.0};  ///< and from there until the process is given up on

/// A child of the core, which the loop reaps as soon as it ends. It outlives neither this object nor the core.
class ChildProcess {
 public:
  /// Fails as `platform::Child` does. `on_end` is called once it is reaped, if this object is still there.
  ChildProcess(const loop::Executor& executor, const platform::Launch& launch, std::function<void()> on_end = {});
  ChildProcess(const ChildProcess&) = delete;
  ChildProcess& operator=(const ChildProcess&) = delete;
  ~ChildProcess();

  std::int64_t pid() const;

  /// Nothing while the process runs; then its exit code, or minus the signal that ended it.
  std::optional<int> poll() const;

  /// As `platform::Child` has it.
  bool was_ended() const;

  /// For `loop::with_limit`: ends when the process has had a processor for so long from now on. When it doesn't get
  /// that in ten times as long, this throws a std::runtime_error: the machine is slow then, and not the process.
  awaitable<void> worn_out(RealSeconds work) const;

  /// Answers whether it has ended by the deadline.
  awaitable<bool> wait(loop::Deadline deadline);

  void terminate();
  void kill();

 private:
  struct Reaper;

  std::shared_ptr<Reaper> reaper_;
};

/// Asks the process to end, and kills it if it hasn't after `soft`. Returns when it has ended, or is given up on: one
/// that hangs in a disk's driver can't be ended by anybody.
awaitable<void> force_kill_process(ChildProcess& process, RealSeconds soft = SOFT_KILL_TIMEOUT);

/// How far an outside program may go that opens a stranger's files.
struct Limits {
  std::size_t output;  ///< bytes
  std::size_t memory;  ///< bytes
  RealSeconds work;    ///< of a processor
};

/// All that it writes to its standard output, in the background. Nothing when it fails or goes too far: it is killed
/// then, as it is when the task that waits is cancelled. Throws a std::runtime_error when that isn't the program's
/// doing: it can't be started, somebody has ended it, or the machine has no time for it.
awaitable<std::optional<std::string>> output_of(std::vector<std::string> command, Limits limits);

}  // namespace qv_core::ipc
