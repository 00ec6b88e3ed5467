#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "qv_core/engines/leases.hpp"
#include "qv_core/ipc/requests.hpp"
#include "qv_sdk/loop/mutex.hpp"
#include "qv_sdk/loop/thread_pool.hpp"
#include "qv_sdk/manifest.hpp"
#include "qv_sdk/tools/answer.hpp"

namespace qv_core::plugins {

class ToolProcess;

inline constexpr int MAX_FRUITLESS_STARTS = 5;    ///< without an answer, until the plug-in is given up on
inline constexpr RealSeconds LIST_TIMEOUT{30.0};  ///< for a list of tools, including the wait for earlier requests

/// A call that the plug-in's worker couldn't answer.
class ToolWorkerError : public std::runtime_error {
 public:
  /// The error code that the tool's caller gets, and may branch on.
  std::string_view code() const { return code_; }

 protected:
  ToolWorkerError(std::string_view code, const std::string& message) : std::runtime_error(message), code_(code) {}

 private:
  std::string_view code_;
};

/// The worker doesn't start or has been given up on, or the plug-in's tools are no longer offered.
class WorkerUnavailable : public ToolWorkerError {
 public:
  explicit WorkerUnavailable(const std::string& message) : ToolWorkerError("PLUGIN_UNAVAILABLE", message) {}
};

/// The worker ended with the call unanswered.
class WorkerDied : public ToolWorkerError {
 public:
  explicit WorkerDied(const std::string& message) : ToolWorkerError(qv_sdk::tools::INTERNAL_CODE, message) {}
};

/// The worker was stopped before it answered the call: the person has stopped the agent, or the core is closing.
class WorkerStopped : public ToolWorkerError {
 public:
  WorkerStopped() : ToolWorkerError(qv_sdk::tools::STOPPED_CODE, "the person stopped the agent") {}
};

/// What the caller of a tool may pass along. Both are called on the loop's thread.
struct CallHooks {
  std::function<bool()> is_stopped{};   ///< returns whether the person has stopped the agent; may be empty
  std::function<void()> on_late_end{};  ///< called when the call ends after its caller has left
};

/// Sends requests to the tools of one plug-in, one at a time. The first request starts a process, which then lives on:
/// between two calls, a tool may keep a page open. Once that process has ended, the next request starts another.
class ToolWorker {
 public:
  struct Options {
    loop::Executor executor;
    loop::ThreadPool& pool;
    ipc::RpcHandler rpc_handler;                      ///< for what the worker asks of the core
    std::function<std::filesystem::path()> home_dir;  ///< called in the pool; creates the plug-in's data folder
    std::optional<std::filesystem::path> catalog_dir{};
    std::reference_wrapper<engines::Leases> engines = engines::NO_ENGINES;
  };

  ToolWorker(std::shared_ptr<const qv_sdk::Manifest> manifest, Options options);

  const std::shared_ptr<const qv_sdk::Manifest>& manifest() const { return manifest_; }

  /// Returns the list of the plug-in's tools, as the worker sent it. Throws std::runtime_error after `LIST_TIMEOUT`,
  /// and ends a worker that was asked and stayed silent.
  awaitable<qv_sdk::text::JsonObject> tools();

  /// Returns the tool's answer, as the worker sent it. Throws ToolWorkerError if there is none. The caller sets the
  /// time limit: the worker isn't told of it, and finishes the call all the same.
  awaitable<qv_sdk::text::JsonObject> call(qv_sdk::commands::ToolCall call, CallHooks hooks = {});

  /// Ends the process. The request in hand has `ipc::STOP_TIMEOUT` to be answered, and fails then. The next request
  /// starts another process.
  awaitable<void> stop();

  /// Starts no process from now on. Requests that need one go to `successor`; if it is null, they throw
  /// WorkerUnavailable.
  void hand_over(std::shared_ptr<ToolWorker> successor);

  /// Waits until all earlier requests are answered, and then ends the process.
  awaitable<void> stop_when_idle();

 private:
  /// Encodes the frame with a question, in the pool.
  template <class Command>
  awaitable<std::string> encode_question(std::shared_ptr<const Command> command, std::string request_id) const;

  /// Returns `std::nullopt` if this worker would have to start a process, and has handed over.
  awaitable<std::optional<qv_sdk::text::JsonObject>> request(std::string frame, std::string request_id,
                                                             const CallHooks& hooks);
  awaitable<std::shared_ptr<ToolProcess>> ready_process(const std::function<bool()>& is_stopped);
  void start();
  std::shared_ptr<ToolWorker> successor() const;
  std::string next_id();

  const std::shared_ptr<const qv_sdk::Manifest> manifest_;
  const Options options_;
  std::shared_ptr<ToolProcess> process_;  ///< the latest
  int failed_starts_ = 0;                 ///< starts since the last answer
  std::int64_t last_id_ = 0;              ///< of a question; never used twice, so that a late answer is recognised
  bool has_successor_ = false;
  std::shared_ptr<ToolWorker> successor_;
  loop::Mutex mutex_;
};

}  // namespace qv_core::plugins
