/*
 * Runs one tool worker in a background task and carries questions and answers over its session.
 * The task opens the session, reads frames until there are no more, and then cleans up. `ask`
 * leaves its question in `question_`, where the reading loop puts the answer. `until_ready`, `ask`
 * and `end` wait on `changed_`, so a change that could end their wait has to be followed by a
 * notify. Await `until_ready` before `ask`, which uses the session without a check.
 */
#include "qv_core/plugins/tool_process.hpp"

#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/support/logger.hpp"

namespace qv_core::plugins {
namespace {

namespace messages = qv_sdk::messages;
using qv_sdk::text::JsonObject;

constexpr qv_sdk::Logger LOG("qv_core.plugins.tool_worker");

constexpr std::string_view ANSWER_SUFFIX = ".result";  ///< ends the method of every answer
constexpr RealSeconds EXIT_TIMEOUT{0.5};               ///< for a process that has closed its pipe

}  // namespace

ToolProcess::ToolProcess(const loop::Executor& executor, std::string name, ipc::RpcHandler handler)
    : executor_(executor),
      name_(std::move(name)),
      handler_(std::move(handler)),
      requests_(executor, "the requests of the tool worker of " + name_) {}

std::shared_ptr<ToolProcess> ToolProcess::start(const loop::Executor& executor, std::string name,
                                                awaitable<ipc::WorkerSession> opening, ipc::RpcHandler handler) {
  std::shared_ptr<ToolProcess> process(new ToolProcess(executor, std::move(name), std::move(handler)));
  // The task holds its own `process`, so the object lives until the run ends, even if the caller
  // lets go of it.
  process->task_.emplace(executor, "tools-" + process->name_, run(process, std::move(opening)));
  return process;
}

// A worker may still be busy with an abandoned question, so this waits until that is answered. It
// also returns when the process is over, and then there may be no session.
awaitable<void> ToolProcess::until_ready() {
  co_await changed_.wait([this] { return (session_ && !is_stopped_ && abandoned_.empty()) || is_over_; });
}

awaitable<void> ToolProcess::until_gone() { co_await task_->wait(); }

awaitable<void> ToolProcess::run(std::shared_ptr<ToolProcess> self, awaitable<ipc::WorkerSession> opening) {
  co_await loop::finally(self->serve(std::move(opening)), [&] { return self->clean_up(); });
}

awaitable<void> ToolProcess::serve(awaitable<ipc::WorkerSession> opening) {
  try {
    session_.emplace(co_await std::move(opening));
  } catch (const std::exception&) {
    // Goes first, so that a cancellation is not recorded as a failed start.
    loop::rethrow_cancellation();
    failure_ = std::current_exception();
    LOG.because(failure_).warning("tool worker of {} did not start", name_);
    co_return;
  }
  changed_.notify();
  try {
    co_await read();
  } catch (const std::exception&) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).warning("tool worker of {} stopped reading", name_);
  }
}

/// Sets no time limit: between two calls, the worker has nothing to say.
awaitable<void> ToolProcess::read() {
  while (std::optional<qv_sdk::Message> frame = co_await session_->receive(std::nullopt)) {
    if (messages::known_class(*frame) != messages::RPC) {
      continue;
    }
    ipc::Rpc request = ipc::Rpc::read(*std::move(frame));
    if (request.method.ends_with(ANSWER_SUFFIX)) {
      take_answer(std::move(request));
    } else {
      // Runs in the background, so that a slow handler doesn't keep answers from being read.
      requests_.start(ipc::answer_request(*session_, std::move(request), handler_));
    }
  }
}

void ToolProcess::take_answer(ipc::Rpc answer) {
  has_answered_ = true;
  if (question_ != nullptr && question_->id == answer.request_id && !question_->answer) {
    question_->answer = std::move(answer.params);
    changed_.notify();
    return;
  }
  LOG.info("tool worker of {} answered {} after its caller left", name_, answer.request_id);
  end_abandoned(answer.request_id);
}

void ToolProcess::end_abandoned(const std::string& id) {
  // Taken out of the map before the callback runs, so no entry is ended twice. For an unknown id
  // the handle is empty, and nothing is called.
  const auto abandoned = abandoned_.extract(id);
  changed_.notify();
  if (abandoned && abandoned.mapped()) {
    abandoned.mapped()();
  }
}

void ToolProcess::mark_over() {
  is_over_ = true;
  changed_.notify();
  while (!abandoned_.empty()) {
    end_abandoned(abandoned_.begin()->first);
  }
}

awaitable<void> ToolProcess::clean_up() {
  mark_over();
  // The handlers use `*session_`, so they have to end before it is closed.
  co_await loop::stop_background(requests_);
  if (session_) {
    co_await session_->close(EXIT_TIMEOUT);
  }
}

// Only one question can be open at a time, since `question_` is a single pointer, into this
// coroutine's frame. Returns `std::nullopt` if the process ends without an answer.
awaitable<std::optional<JsonObject>> ToolProcess::ask(std::string frame, std::string request_id,
                                                      std::function<void()> on_late_end) {
  session_->send_frame(std::move(frame));
  Question question{std::move(request_id)};
  question_ = &question;
  try {
    co_await changed_.wait([&] { return question.answer || is_over_; });
  } catch (...) {
    question_ = nullptr;
    abandoned_.emplace(question.id, std::move(on_late_end));
    // Nothing would end the entry later: the answer has been taken already, or `mark_over` has
    // emptied the map. Without this, `until_ready` could go on waiting, or the callback would not
    // run.
    if (question.answer || is_over_) {
      end_abandoned(question.id);
    }
    throw;
  }
  question_ = nullptr;
  co_return std::move(question.answer);
}

awaitable<void> ToolProcess::stop(RealSeconds timeout) {
  return loop::shield(executor_, end(shared_from_this(), timeout));
}

awaitable<void> ToolProcess::end(std::shared_ptr<ToolProcess> self, RealSeconds timeout) {
  // Stays false if the process had already ended by itself, and stays true once set.
  self->is_stopped_ = self->is_stopped_ || !self->is_over_;
  if (self->session_ && !self->is_over_) {
    try {
      self->session_->send(qv_sdk::commands::Stop());
    } catch (const std::system_error& error) {  // it is gone, or reads nothing any more
      LOG.debug("tool worker of {} was not told to stop: {}", self->name_, error.what());
    }
    co_await self->changed_.wait([&] { return self->is_over_; }, loop::after(timeout));
  }
  co_await loop::stop_background(*self->task_);
  // Wakes whoever waits on `changed_`, as `clean_up` would have done.
  if (!self->is_over_) {  // `run` was cancelled before it began
    self->mark_over();
  }
}

}  // namespace qv_core::plugins
