/*
 * Puts questions to a plug-in's process one at a time, and turns a missing answer into an
 * exception. A question is encoded in the pool first and then waits for `mutex_`; `request` finds
 * or starts a process and asks it. If `request` returns nothing, this worker has handed over, and
 * the successor asks the question anew under its own lock and id. `process_` and `has_successor_`
 * may change during a `co_await`, so `ready_process` looks at them again after it has waited.
 */
#include "qv_core/plugins/tool_worker.hpp"

#include <fmt/core.h>

#include "qv_core/plugins/tool_process.hpp"
#include "qv_core/plugins/worker.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/real.hpp"

namespace qv_core::plugins {
namespace {

namespace commands = qv_sdk::commands;
namespace messages = qv_sdk::messages;
using qv_sdk::text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.plugins.tool_worker");

/// Returns why a worker didn't start, for AI apps. They mustn't read what its script has written of its error.
std::string reason_of(const std::exception_ptr& failure) {
  // An exception pointer shows its type only once it is rethrown, so this throw just picks the
  // handler. `failure` must not be null.
  try {
    std::rethrow_exception(failure);
  } catch (const ipc::WorkerNotStarted& error) {
    return error.reason();
  } catch (const std::exception& error) {
    return error.what();
  }
}

}  // namespace

ToolWorker::ToolWorker(std::shared_ptr<const qv_sdk::Manifest> manifest, Options options)
    : manifest_(std::move(manifest)), options_(std::move(options)) {}

awaitable<JsonObject> ToolWorker::tools() {
  // Taken before the encoding, so encoding, waiting for the lock and starting a process all use up
  // the same time: if they take 12 s of the 30, the answer has 18 s left.
  const loop::Deadline deadline = loop::after(LIST_TIMEOUT);
  const std::string timeout_message = fmt::format("tool worker of {} did not list its tools in {} s", manifest_->id,
                                                  qv_sdk::text::write_real(LIST_TIMEOUT.count()));
  {
    const std::string id = next_id();
    std::string frame = co_await encode_question(std::make_shared<const commands::Tools>(), id);
    const CallHooks none;
    // Released at the end of this block, before the successor is asked. Otherwise `stop_when_idle`
    // would have to wait here for an answer that another worker gives.
    const loop::Mutex::Lock lock(mutex_);
    if (!co_await lock.acquire(deadline)) {
      throw std::runtime_error(timeout_message + ": it was busy");
    }
    // The result is nested: the outer optional is empty after a timeout, the inner one if this
    // worker has handed over.
    auto answer = co_await loop::with_timeout(request(std::move(frame), id, none), RealSeconds(deadline - loop::now()));
    if (!answer) {
      LOG.warning("{}; ended", timeout_message);
      // Goes to the process directly, because `stop` would reset `failed_starts_`, and a start
      // that brought only silence has to count towards the limit.
      co_await process_->stop(RealSeconds(0));
      throw std::runtime_error(timeout_message);
    }
    if (*answer) {
      co_return **std::move(answer);
    }
  }
  co_return co_await successor()->tools();
}

awaitable<JsonObject> ToolWorker::call(commands::ToolCall call, CallHooks hooks) {
  const auto command = std::make_shared<const commands::ToolCall>(std::move(call));
  {
    const std::string id = next_id();
    std::string frame = co_await encode_question(command, id);
    const loop::Mutex::Lock lock(mutex_);
    co_await lock.acquire();
    if (auto answer = co_await request(std::move(frame), id, hooks)) {
      co_return *std::move(answer);
    }
  }
  co_return co_await successor()->call(*command, std::move(hooks));
}

// Counts from `t-1` in each worker. A successor may repeat an id, but it asks a process of its
// own.
std::string ToolWorker::next_id() { return fmt::format("t-{}", ++last_id_); }

template <class Command>
awaitable<std::string> ToolWorker::encode_question(std::shared_ptr<const Command> command,
                                                   std::string request_id) const {
  // The job holds copies of all it needs, so the pool's thread never touches the members of this
  // worker.
  return options_.pool.run([command = std::move(command), question = commands::Question{std::move(request_id)},
                            home_dir = options_.home_dir, catalog_dir = options_.catalog_dir,
                            address = messages::tools_address(manifest_->id)]() mutable {
    // A list of tools needs no folders, so `home_dir`, which creates one, is called for tool calls
    // alone.
    if constexpr (std::is_same_v<Command, commands::ToolCall>) {
      question.home_dir = home_dir();
      question.catalog_dir = catalog_dir;
    }
    return qv_sdk::encode_frame(messages::control(Command::ACTION, address, question.all_fields(command->fields())));
  });
}

awaitable<std::optional<JsonObject>> ToolWorker::request(std::string frame, std::string request_id,
                                                         const CallHooks& hooks) {
  const std::shared_ptr<ToolProcess> process = co_await ready_process(hooks.is_stopped);
  if (!process) {
    co_return std::nullopt;
  }
  std::optional<JsonObject> answer;
  try {
    answer = co_await process->ask(std::move(frame), std::move(request_id), hooks.on_late_end);
  } catch (const std::system_error& error) {
    throw WorkerDied(fmt::format("{}: the tool worker's pipe broke: {}", manifest_->id, error.what()));
  }
  // Asked before the general case below, or a deliberate stop would be reported as a crash. An
  // answer that still came while the process was stopping is returned all the same.
  if (!answer && process->is_stopped()) {
    throw WorkerStopped();
  }
  if (!answer) {
    throw WorkerDied(manifest_->id + ": the tool worker exited with the call unanswered");
  }
  co_return answer;
}

/// Returns a process that can be asked, or null if this worker would have to start one, and has handed over.
awaitable<std::shared_ptr<ToolProcess>> ToolWorker::ready_process(const std::function<bool()>& is_stopped) {
  while (true) {
    // Checked on each round before anything is started, so a request that has waited in the queue
    // doesn't bring up a process after the person has stopped the agent.
    if (is_stopped && is_stopped()) {
      co_await stop();
      throw WorkerStopped();
    }
    const std::shared_ptr<ToolProcess> process = process_;
    if (process && !process->is_over()) {
      co_await process->until_ready();
      // A failed start ends this request instead of leading to another round. The next request may
      // try again.
      if (process->failure()) {
        throw WorkerUnavailable(
            fmt::format("{}: the tool worker did not start: {}", manifest_->id, reason_of(process->failure())));
      }
      if (!process->is_over() && !(is_stopped && is_stopped())) {
        co_return process;
      }
      // The process ended during the wait, or the person stopped the agent; the next round tells
      // which.
      continue;
    }
    if (process) {
      // The old process must be gone before another is started, so that two never run side by
      // side. A hand-over may happen during this wait, which is why `has_successor_` is read only
      // afterwards.
      co_await process->until_gone();
    }
    if (has_successor_) {
      co_return nullptr;
    }
    start();
  }
}

void ToolWorker::start() {
  if (process_ && process_->has_answered()) {
    failed_starts_ = 0;
  }
  // Each start counts before its outcome is known. Five starts without an answer bring the count
  // from 0 to 5, and the sixth attempt throws. Had the latest process answered even once, the
  // count would be 0 again and this start the first.
  if (failed_starts_ >= MAX_FRUITLESS_STARTS) {
    throw WorkerUnavailable(
        fmt::format("{}: the tool worker was started {} times without answering; restart Quivane to try again",
                    manifest_->id, failed_starts_));
  }
  ++failed_starts_;
  process_ = ToolProcess::start(
      options_.executor, manifest_->id,
      open_worker(*manifest_, messages::tools_address(manifest_->id), options_.engines, {.pool = &options_.pool}),
      options_.rpc_handler);
}

awaitable<void> ToolWorker::stop() {
  failed_starts_ = 0;  // the latest start wasn't given the time to answer
  // Takes no lock: the request in hand holds it, and a stop has to be able to cut that request
  // short.
  if (process_) {
    co_await process_->stop(ipc::STOP_TIMEOUT);
  }
}

void ToolWorker::hand_over(std::shared_ptr<ToolWorker> successor) {
  // Needs a flag of its own, since a null successor is a valid hand-over too. The running process
  // isn't touched and can still be asked until it ends.
  has_successor_ = true;
  successor_ = std::move(successor);
}

std::shared_ptr<ToolWorker> ToolWorker::successor() const {
  if (!successor_) {
    throw WorkerUnavailable(manifest_->id + ": its tools are no longer offered");
  }
  return successor_;
}

awaitable<void> ToolWorker::stop_when_idle() {
  // Kept while the process is being stopped, so that no further question is put to it in that
  // time.
  const loop::Mutex::Lock lock(mutex_);
  co_await lock.acquire();
  co_await stop();
}

}  // namespace qv_core::plugins
