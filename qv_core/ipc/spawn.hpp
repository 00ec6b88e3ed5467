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
#include "qv_sdk/loop/pool.hpp"

/// A worker as a process with two pipes. All of it belongs to the loop's thread, and none of it holds the loop.
namespace qv_core::ipc {

using platform::Environment;
using Command = std::vector<std::string>;

/// Runs a plug-in's script in the core's own program, so that both ends of the pipe are of one build.
Command python_worker_command(const std::filesystem::path& script);

/// A value for PATH that finds `tools` first: engines look for `ffmpeg` themselves, and ours must win.
std::string with_bundled_tools(std::string_view path_value, const std::optional<std::filesystem::path>& tools);

/// What code of a plug-in finds in any process: the core's own environment, with `extra` over it.
Environment environment_for_plugins(Environment extra = {});

/// Letting go of it kills the process.
struct WorkerProcess {
  /// `writing` and `reading` are the core's ends of the pipes that `launch` hands over.
  WorkerProcess(const loop::Executor& executor, const platform::Launch& launch, qv_sdk::platform::Descriptor writing,
                qv_sdk::platform::Descriptor reading);

  std::int64_t pid() const { return process.pid(); }

  /// Closes both pipes, and leaves the process alone.
  void close();

  FrameWriter writer;
  FrameReader reader;
  ChildProcess process;
  std::vector<OutputStream> output;  ///< "stdout" and "stderr", to be handed to a drain at once
};

/// Starts a worker with the core's environment and `env_extra` over it. If that fails, nothing of it is left.
std::unique_ptr<WorkerProcess> spawn_worker(const loop::Executor& executor, Command command, Environment env_extra);

/// A worker said nothing for too long, and was killed for it.
class WorkerSilent : public std::runtime_error {
 public:
  WorkerSilent(std::int64_t pid, RealSeconds timeout);
};

/// The next frame, or nothing once the worker's output has ended, be it in the middle of a frame. Throws WorkerSilent
/// after `timeout`, and ProtocolError for garbage, which doesn't end the worker. A large frame is read in the pool, if
/// there is one.
awaitable<std::optional<qv_sdk::Message>> read_message_async(WorkerProcess& worker, std::optional<RealSeconds> timeout,
                                                             loop::Pool* pool = nullptr);

}  // namespace qv_core::ipc
