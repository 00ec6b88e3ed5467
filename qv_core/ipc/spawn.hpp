#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "qv_core/ipc/child_process.hpp"
#include "qv_core/ipc/drain.hpp"
#include "qv_core/ipc/frame_reader.hpp"
#include "qv_core/ipc/frame_writer.hpp"
#include "qv_core/platform/environment.hpp"
#include "qv_sdk/loop/thread_pool.hpp"

/// A worker as a process with two pipes. Everything here runs on the loop's thread. Only the start of a process blocks
/// it, for a moment: see `StartSlot`.
namespace qv_core::ipc {

using platform::Environment;
using Command = std::vector<std::string>;

/// Returns the command that runs a plug-in's script in this very program: both ends of the pipe must be of one build.
Command python_worker_command(const std::filesystem::path& script);

/// Returns a PATH on which the folder `tools` comes first, if there is one: engines look for `ffmpeg` themselves, and
/// must find the one that ships with the core.
std::string with_bundled_tools(std::string_view path_value, const std::optional<std::filesystem::path>& tools);

/// Returns the environment for a process that runs a plug-in's code: the core's own, with `extra` over it, the bundled
/// tools on its PATH, and UTF-8 for what Python prints.
Environment environment_for_plugins(Environment extra = {});

/// A worker's process with the core's ends of its pipes. Killed when this object is destroyed.
struct WorkerProcess {
  /// `writing` and `reading` are the core's ends of the pipes; the worker inherits the other ends with `launch`.
  WorkerProcess(const loop::Executor& executor, const platform::Launch& launch, qv_sdk::platform::Descriptor writing,
                qv_sdk::platform::Descriptor reading);

  std::int64_t pid() const { return process.pid(); }

  /// Closes both pipes. The process goes on.
  void close();

  FrameWriter writer;
  FrameReader reader;
  ChildProcess process;
  std::vector<OutputStream> output;  ///< "stdout" and "stderr"; move them to an `OutputDrain` at once
};

/// Starts a worker with the core's environment and `env_extra` over it. Throws as `platform::Child` does, and leaves no
/// process or pipe behind then.
std::unique_ptr<WorkerProcess> spawn_worker(const loop::Executor& executor, Command command, Environment env_extra);

/// The worker completed no frame in time, and was killed for that.
class WorkerSilent : public std::runtime_error {
 public:
  WorkerSilent(std::int64_t pid, RealSeconds timeout);
};

/// Returns the next frame, or `std::nullopt` once the stream has ended, even in the middle of a frame. If no frame
/// comes within `timeout`, kills the worker and throws WorkerSilent. Throws ProtocolError for garbage, which doesn't
/// end the worker. Large frames are decoded in `pool`, if there is one; a caller that is cancelled then loses the
/// frame.
awaitable<std::optional<qv_sdk::Message>> read_message_async(WorkerProcess& worker, std::optional<RealSeconds> timeout,
                                                             loop::ThreadPool* pool = nullptr);

}  // namespace qv_core::ipc
