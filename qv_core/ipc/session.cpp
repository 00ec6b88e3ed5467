#include "qv_core/ipc/session.hpp"

#include <fmt/core.h>

#include "qv_core/ipc/start_slot.hpp"
#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/real.hpp"

namespace qv_core::ipc {
namespace {

namespace messages = qv_sdk::messages;
namespace this_coro = boost::asio::this_coro;
using qv_sdk::Message;

constexpr qv_sdk::Logger LOG("qv_core.ipc.session");

}  // namespace

struct WorkerSession::SharedState {
  SharedState(std::function<void()> callback, loop::ThreadPool* decoding_pool)
      : on_close(std::move(callback)), pool(decoding_pool) {}
  SharedState(const SharedState&) = delete;
  SharedState& operator=(const SharedState&) = delete;
  ~SharedState() { abandon(); }

  void call_on_close() {
    if (const auto callback = std::exchange(on_close, nullptr)) {
      callback();
    }
  }

  /// Kills the worker and calls `on_close`. Only logs what that throws: a destructor can't throw, and an exception that
  /// is already on its way matters more.
  void abandon() noexcept {
    worker.reset();
    try {
      call_on_close();
    } catch (...) {
      LOG.because(std::current_exception()).error("what a worker held could not be given back");
    }
  }

  std::function<void()> on_close;
  loop::ThreadPool* const pool;
  std::optional<loop::Executor> executor;  ///< this and the next two are set by `open`
  std::unique_ptr<WorkerProcess> worker;
  std::optional<OutputDrain> drain;
};

namespace {

using SharedState = WorkerSession::SharedState;

/// Waits until the worker has left, and kills it if it hasn't after `exit_timeout`. The drain is stopped after that, so
/// that a traceback on the way out still reaches the log.
awaitable<void> end_worker(std::shared_ptr<SharedState> state, RealSeconds exit_timeout, RealSeconds drain_timeout) {
  WorkerProcess& worker = *state->worker;
  worker.reader.discard_rest();
  if (!co_await worker.process.wait(loop::after(exit_timeout))) {
    co_await force_kill_process(worker.process);
  }
  if (state->drain) {
    co_await state->drain->stop(worker.process.poll() ? drain_timeout : RealSeconds());  // one that hangs says no more
  }
  worker.close();
}

awaitable<void> close_fully(std::shared_ptr<SharedState> state, RealSeconds timeout) {
  co_await end_worker(state, timeout, timeout);
  state->call_on_close();
}

awaitable<int> exit_code_after(awaitable<void> closing, std::shared_ptr<SharedState> state) {
  co_await std::move(closing);
  loop::throw_if_cancelled(co_await this_coro::cancellation_state);
  co_return state->worker->process.poll().value_or(-1);
}

/// Returns `std::nullopt` if the worker has ended without one.
awaitable<std::optional<messages::Handshake>> read_handshake(WorkerProcess& worker, RealSeconds timeout) {
  std::optional<Message> first;
  try {
    first = co_await read_message_async(worker, timeout);
  } catch (const WorkerSilent&) {
    throw WorkerNotStarted(fmt::format("worker said nothing within {}s", qv_sdk::text::write_real(timeout.count())), "",
                           false);
  }
  co_return first ? std::optional(messages::parse_handshake(*first)) : std::nullopt;
}

/// Returns why a worker has ended without a handshake, and logs how. Call it when all of the worker's output has been
/// read.
WorkerNotStarted startup_failure(const SharedState& state, std::string_view address) {
  const int exit_code = state.worker->process.poll().value_or(-1);
  LOG.warning("worker {} did not start: {}", address,
              exit_code == 0  ? "its script ended without a call of serve()"
              : exit_code > 0 ? fmt::format("it ended with exit code {}", exit_code)
                              : fmt::format("it was ended by signal {}", -exit_code));
  return {"worker exited before saying anything", state.drain->last_error(), exit_code >= 0};
}

awaitable<WorkerSession> open(std::shared_ptr<SharedState> state, Command command, std::string address,
                              SessionOptions options) {
  state->executor = co_await this_coro::executor;
  std::optional<messages::Handshake> handshake;
  bool has_left = false;  // without a handshake, by itself
  std::optional<WorkerNotStarted> failure;
  const auto start = [&]() -> awaitable<void> {
    StartSlot slot;
    co_await slot.acquire();
    state->worker = spawn_worker(*state->executor, std::move(command), std::move(options.env_extra));
    state->drain.emplace(*state->executor, std::move(state->worker->output), std::move(options.log_sink));
    handshake = co_await read_handshake(*state->worker, options.handshake_timeout);
    has_left = !handshake;
  };
  co_await loop::finally(start(), [&]() -> awaitable<void> {
    if (handshake) {
      co_return;
    }
    if (state->worker) {
      co_await end_worker(state, has_left ? STOP_TIMEOUT : RealSeconds(), STOP_TIMEOUT);
    }
    if (has_left) {
      failure = startup_failure(*state, address);
    }
    state->abandon();
  });
  if (!handshake) {
    throw *failure;
  }
  co_return WorkerSession(state, *std::move(handshake), std::move(address));
}

}  // namespace

Sink worker_sink(std::string run_id) {
  return [run_id = std::move(run_id)](std::string_view stream, std::string_view line) {
    LOG.of_run(run_id).info("worker[{}] {}", stream, line);
  };
}

WorkerSession::WorkerSession(std::shared_ptr<SharedState> state, messages::Handshake handshake, std::string address)
    : state_(std::move(state)), handshake_(std::move(handshake)), address_(std::move(address)) {}

WorkerProcess& WorkerSession::worker() const { return *state_->worker; }

void WorkerSession::send_control(std::string_view action, qv_sdk::text::JsonObject fields) {
  worker().writer.send_message(messages::control(action, address_, std::move(fields)));
}

awaitable<std::optional<Message>> WorkerSession::receive(std::optional<RealSeconds> timeout) {
  std::optional<Message> message = co_await read_message_async(worker(), timeout, state_->pool);
  if (!message) {
    co_return std::nullopt;
  }
  co_return messages::stamp_sender(*std::move(message), address_);
}

// This and `open_session` aren't coroutines. One that a cancelled task awaits never begins, so it would neither end the
// worker nor call `on_close`.
awaitable<int> WorkerSession::close(RealSeconds timeout) {
  try {
    send(qv_sdk::commands::Stop());
  } catch (const std::system_error& error) {
    LOG.debug("worker pid={} was not told to stop: {}", pid(), error.what());
  }
  worker().writer.finish();
  return exit_code_after(loop::shield(*state_->executor, close_fully(state_, timeout)), state_);
}

awaitable<WorkerSession> open_session(Command command, std::string address, SessionOptions options) {
  auto state = std::make_shared<SharedState>(std::exchange(options.on_close, nullptr), options.pool);
  return open(std::move(state), std::move(command), std::move(address), std::move(options));
}

}  // namespace qv_core::ipc
