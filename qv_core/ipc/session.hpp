#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

#include "qv_core/ipc/spawn.hpp"
#include "qv_sdk/commands.hpp"
#include "qv_sdk/messages.hpp"

/// Worker sessions: how the core starts a worker process, talks with it and ends it.
///
/// # Purpose
/// `open_session` starts a worker and returns once it has greeted. The owner of the `WorkerSession` then calls
/// `receive` in a loop, sends commands meanwhile, and calls `close` at the end, on every path. What the worker prints
/// goes to the log by itself.
///
/// A session hands frames over and doesn't interpret them. It neither starts a worker again nor knows how long one may
/// rightly be silent: that is for its owner, which is a `run::Run`, a `plugins::WorkerHarness` or a
/// `plugins::ToolProcess`.
///
/// # Threads and callers
/// Everything here runs on the loop's thread, and nothing is thread-safe. Sending never blocks: what the pipe has no
/// room for is queued in memory. Any task of the loop may send, but only one at a time may `receive`. The session must
/// outlive a pending `receive`, but not a pending `close`.
///
/// # After a failure or a kill
/// - If `open_session` throws or is cancelled, the worker has been ended and `on_close` has been called before.
/// - If the worker dies, `receive` still returns the frames that it had sent, and then `std::nullopt`. Commands that it
///   hadn't read are lost. Programs that it has started are killed with it, unless they left its process group.
/// - Once `close` is called, the closing runs to its end, even if the caller is cancelled.
/// - A session that is destroyed without `close` kills its worker.
/// - If the core is killed, the system kills its workers; `on_close` isn't called then. A session keeps nothing on the
///   disk, so there is nothing to repair after that or a loss of power.
/// - Nobody can kill a process that hangs in a disk's driver. `close` gives it up ten seconds after its `timeout`.
namespace qv_core::ipc {

inline constexpr RealSeconds HANDSHAKE_TIMEOUT{30.0};
inline constexpr RealSeconds STOP_TIMEOUT{5.0};  ///< for a worker to leave after "stop"

/// Returns a sink that writes a worker's output to the core's log, as lines of the run `run_id`.
Sink worker_sink(std::string run_id = "");

struct SessionOptions {
  Environment env_extra{};
  Sink log_sink = worker_sink();
  RealSeconds handshake_timeout = HANDSHAKE_TIMEOUT;
  loop::ThreadPool* pool = nullptr;  ///< decodes large frames, which would hold up the loop; must outlive the session

  /// Called exactly once, when the process has ended, was killed or never started: also if the opening fails, or if the
  /// session is destroyed without `close`. Must own what it uses, since it may be called after the session is gone.
  std::function<void()> on_close{};
};

/// The worker ended without a handshake, or sent none in time. Most often, its script is at fault.
class WorkerNotStarted : public qv_sdk::messages::HandshakeError {
 public:
  /// `what()` is the reason, followed by what the script has written of its error.
  WorkerNotStarted(std::string reason, std::string_view script_error, bool has_exited)
      : HandshakeError(reason + (script_error.empty() ? "" : ": ") + std::string(script_error)),
        reason_(std::move(reason)),
        has_exited_(has_exited) {}

  /// Returns the reason alone. A script's error may contain logins and the paths of a person's folders.
  const std::string& reason() const { return reason_; }

  /// Returns whether the worker has ended by itself. Otherwise, it was killed, or too slow.
  bool has_exited() const { return has_exited_; }

 private:
  std::string reason_;
  bool has_exited_;
};

/// A running worker and the conversation with it. See the top of this file.
class WorkerSession {
 public:
  /// What the session shares with a pending `close`, which may outlive it.
  struct SharedState;

  WorkerSession(std::shared_ptr<SharedState> state, qv_sdk::messages::Handshake handshake, std::string address);
  WorkerSession(WorkerSession&&) = default;
  WorkerSession& operator=(WorkerSession&&) = default;
  WorkerSession(const WorkerSession&) = delete;
  WorkerSession& operator=(const WorkerSession&) = delete;
  ~WorkerSession() = default;

  const std::string& address() const { return address_; }
  const qv_sdk::messages::Handshake& handshake() const { return handshake_; }
  WorkerProcess& worker() const;
  std::int64_t pid() const { return worker().pid(); }

  /// Sends a command without waiting for the worker to read it. Throws as `FrameWriter::send_message` does.
  void send_control(std::string_view action, qv_sdk::text::JsonObject fields = {});

  /// Like `send_control`, for one of `qv_sdk::commands`.
  void send(const auto& command) { send_control(command.ACTION, command.fields()); }

  /// Sends a message that was encoded elsewhere, since encoding a large one would hold up the loop.
  void send_frame(std::string frame) { worker().writer.send_frame(std::move(frame)); }

  /// Like `send`, but drops the command if the worker has left, instead of throwing. The caller can then go on to
  /// receive what the worker said before it left, perhaps its outcome.
  void send_unless_gone(const auto& command) {
    try {
      send(command);
    } catch (const std::system_error& error) {
      if (error.code() != std::errc::broken_pipe) {
        throw;
      }
    }
  }

  /// Returns the next frame, or `std::nullopt` once the worker's output has ended or `close` was called. "from" is this
  /// session's address, whatever the worker wrote. Throws as `read_message_async` does, and kills a worker that says
  /// nothing for `timeout`. Only the caller knows how long one may rightly be silent.
  awaitable<std::optional<qv_sdk::Message>> receive(std::optional<RealSeconds> timeout);

  /// Sends "stop", closes the worker's input, and gives it `timeout` to leave before `force_kill_process`. Returns
  /// what `ChildProcess::poll` does, or -1 for a process that wouldn't die. Throws what `on_close` throws.
  ///
  /// The closing begins with the call, and runs to its end even if the caller is cancelled or never awaits it. A caller
  /// that is cancelled while it waits goes on waiting, and throws `operation_aborted` once the worker is gone. A caller
  /// that was cancelled earlier can't wait at all, unless it calls this from the cleanup of a `loop::finally`.
  awaitable<int> close(RealSeconds timeout = STOP_TIMEOUT);

 private:
  std::shared_ptr<SharedState> state_;
  qv_sdk::messages::Handshake handshake_;
  std::string address_;
};

/// Starts a worker and waits for its handshake. `address` names the worker in each frame. Throws WorkerNotStarted,
/// another HandshakeError, ProtocolError, or what `spawn_worker` throws.
awaitable<WorkerSession> open_session(Command command, std::string address, SessionOptions options = {});

}  // namespace qv_core::ipc
