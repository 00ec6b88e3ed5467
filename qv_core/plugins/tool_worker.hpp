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
#include "qv_sdk/loop/lock.hpp"
#include "qv_sdk/loop/pool.hpp"
#include "qv_sdk/manifest.hpp"
#include "qv_sdk/tools/answer.hpp"

namespace qv_core::plugins {

class ToolProcess;

inline constexpr int MAX_FRUITLESS_STARTS = 5;    ///< without an answer, until the plug-in is given up on
inline constexpr RealSeconds LIST_TIMEOUT{30.0};  ///< for a list of tools, the wait for its turn included

/// A call that the plug-in's worker couldn't answer.
class ToolWorkerError : public std::runtime_error {
 public:
  /// What the tool's caller may branch on.
  std::string_view code() const { return code_; }

 protected:
  ToolWorkerError(std::string_view code, const std::string& message) : std::runtime_error(message), code_(code) {}

 private:
  std::string_view code_;
};

/// The worker doesn't come up, or has been given up on.
class WorkerUnavailable : public ToolWorkerError {
 public:
  explicit WorkerUnavailable(const std::string& message) : ToolWorkerError("PLUGIN_UNAVAILABLE", message) {}
};

/// It went away with the call unanswered.
class WorkerDied : public ToolWorkerError {
 public:
  explicit WorkerDied(const std::string& message) : ToolWorkerError(qv_sdk::tools::INTERNAL_CODE, message) {}
};

/// The person has stopped the agent while the call was waiting.
class WorkerStopped : public ToolWorkerError {
 public:
  WorkerStopped() : ToolWorkerError(qv_sdk::tools::STOPPED_CODE, "the person stopped the agent") {}
};

/// What the caller of a tool would like to know or to hear meanwhile.
struct CallHooks {
  std::function<bool()> is_stopped{};   ///< whether the person has stopped the agent; none for anybody else's call
  std::function<void()> on_late_end{};  ///< the call has ended after its caller had left
};

/// What is asked of a plug-in's tools goes through one of these, one request at a time. Its process is started by the
/// first request, and lives on: between two calls, a tool may keep a page open. What ends it starts no other; that is
/// left to the next request.
class ToolWorker {
 public:
  struct Options {
    loop::Executor executor;
    loop::Pool& pool;
    ipc::RpcHandler rpc_handler;                      ///< for what the worker asks of the core
    std::function<std::filesystem::path()> home_dir;  ///< makes the plug-in's data folder; called in the pool
    std::optional<std::filesystem::path> catalog_dir{};
    std::reference_wrapper<engines::Leases> engines = engines::NO_ENGINES;
  };

  ToolWorker(std::shared_ptr<const qv_sdk::Manifest> manifest, Options options);

  const std::shared_ptr<const qv_sdk::Manifest>& manifest() const { return manifest_; }

  /// What the plug-in offers, as it says it. A worker that has its turn and stays silent is ended.
  awaitable<qv_sdk::text::JsonObject> tools();

  /// The tool's answer, as it says it. The time limit is the caller's: the worker isn't told of it, and goes on.
  awaitable<qv_sdk::text::JsonObject> call(qv_sdk::commands::ToolCall call, CallHooks hooks = {});

  /// Ends the process, and with it what it is at. The next request starts another one.
  awaitable<void> stop();

  /// Starts no process from now on. Requests that would need one go to the successor, and fail without one.
  void hand_over(std::shared_ptr<ToolWorker> successor);

  /// Stops once all is answered that was asked before.
  awaitable<void> stop_when_idle();

 private:
  /// The frame with a question, made where it may take its time.
  template <class Command>
  awaitable<std::string> frame_of(std::shared_ptr<const Command> command, std::string request_id) const;

  /// Nothing when this worker has handed over.
  awaitable<std::optional<qv_sdk::text::JsonObject>> request(std::string frame, std::string request_id,
                                                             const CallHooks& hooks);
  awaitable<std::shared_ptr<ToolProcess>> running(const std::function<bool()>& is_stopped);
  void start();
  std::shared_ptr<ToolWorker> successor() const;
  std::string next_id();

  const std::shared_ptr<const qv_sdk::Manifest> manifest_;
  const Options options_;
  std::shared_ptr<ToolProcess> process_;  ///< the latest
  int fruitless_ = 0;                     ///< starts since the last answer
  std::int64_t last_id_ = 0;              ///< of a question; none is given twice, so a late answer is known for one
  bool has_handed_over_ = false;
  std::shared_ptr<ToolWorker> successor_;
  loop::Lock lock_;
};

}  // namespace qv_core::plugins
