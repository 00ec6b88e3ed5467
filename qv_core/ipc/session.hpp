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

/// What the rest of the core sees of a worker. A session hands frames over and doesn't route them: its owner calls
/// `receive` in a loop of its own, and `close` at the end, on every path.
namespace qv_core::ipc {

inline constexpr RealSeconds HANDSHAKE_TIMEOUT{30.0};
inline constexpr RealSeconds STOP_TIMEOUT{5.0};  ///< for a worker to leave after "stop"

/// Writes a worker's output to the core's log, as lines of that run.
Sink worker_sink(std::string run_id = "");

struct SessionOptions {
  Environment env_extra{};
  Sink log_sink = worker_sink();
  RealSeconds handshake_timeout = HANDSHAKE_TIMEOUT;
  loop::Pool* pool = nullptr;  ///< reads the large frames, which would else hold the loop

  /// Called exactly once, when the process is gone or was never started: also if the opening fails, or if the session
  /// is dropped. It owns what it uses.
  std::function<void()> on_close{};
};

/// A worker has ended without a handshake, or had none to give in time. Most often, its script is at fault: `what()` is
/// the last line of its error output, or says what else is known.
class NotStarted : public qv_sdk::messages::HandshakeError {
 public:
  using HandshakeError::HandshakeError;
};

/// Dropping a session that isn't closed kills its worker outright.
class WorkerSession {
 public:
  /// What the session shares with its closing, which may outlast it.
  struct Held;

  WorkerSession(std::shared_ptr<Held> held, qv_sdk::messages::Handshake handshake, std::string address);
  WorkerSession(WorkerSession&&) = default;
  WorkerSession& operator=(WorkerSession&&) = default;
  WorkerSession(const WorkerSession&) = delete;
  WorkerSession& operator=(const WorkerSession&) = delete;
  ~WorkerSession() = default;

  const std::string& address() const { return address_; }
  const qv_sdk::messages::Handshake& handshake() const { return handshake_; }
  WorkerProcess& worker() const;
  std::int64_t pid() const { return worker().pid(); }

  /// Returns at once, whether or not the worker reads. Throws as `FrameWriter::send_message` does.
  void send_control(std::string_view action, qv_sdk::text::JsonObject fields = {});

  /// Sends one of `qv_sdk::commands` in that way.
  void send(const auto& command) { send_control(command.ACTION, command.fields()); }

  /// Sends a message that was encoded elsewhere, since a large one would hold the loop.
  void send_frame(std::string frame) { worker().writer.send_frame(std::move(frame)); }

  /// For a command that has no point once the worker has left: it is dropped then, and that is no failure. What the
  /// worker said before it left, its outcome perhaps, still waits to be received.
  void send_unless_gone(const auto& command) {
    try {
      send(command);
    } catch (const std::system_error& error) {
      if (error.code() != std::errc::broken_pipe) {
        throw;
      }
    }
  }

  /// As `read_message_async`, and "from" is this session's address whatever the worker wrote. Only the caller knows how
  /// long a worker may rightly be silent. From the call of `close` on, there are no more frames.
  awaitable<std::optional<qv_sdk::Message>> receive(std::optional<RealSeconds> timeout);

  /// Says "stop", closes the worker's input, and gives it `timeout` before `force_kill_process`. Answers with the exit
  /// code, or -1 for a process that wouldn't die; fails as `on_close` does.
  ///
  /// The closing begins with the call, and runs to its end even if the caller is cancelled or never awaits it. A caller
  /// that is cancelled while it waits goes on waiting, and fails with that cancelling once the worker is gone. A caller
  /// that was cancelled earlier can't wait at all, unless it calls this from the ending of a `loop::finally`.
  awaitable<int> close(RealSeconds timeout = STOP_TIMEOUT);

 private:
  std::shared_ptr<Held> held_;
  qv_sdk::messages::Handshake handshake_;
  std::string address_;
};

/// Starts a worker under a node address and waits for its handshake. Throws NotStarted, another HandshakeError,
/// ProtocolError, or what the start did. However it fails, its cancelling included, the worker is gone by then and
/// `on_close` has been called.
awaitable<WorkerSession> open_session(Command command, std::string address, SessionOptions options = {});

}  // namespace qv_core::ipc
