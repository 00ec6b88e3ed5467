/*
 * Holds one conversation with a plug-in's worker, from its start to its end. `within` opens the
 * session, which all other methods reach through `session()`, and closes it again. A question is
 * sent as a control message, and its answer comes back as a request with the same id; requests
 * with other ids are the worker's own and are answered meanwhile. A run instead sends its order
 * with `start` and then gathers everything with `collect`.
 */
#include "qv_core/plugins/harness.hpp"

#include <fmt/core.h>

#include "qv_core/plugins/worker.hpp"
#include "qv_core/support/secrets.hpp"
#include "qv_sdk/loop/finally.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/manifest.hpp"
#include "qv_sdk/text/real.hpp"

namespace qv_core::plugins {
namespace {

namespace commands = qv_sdk::commands;
namespace messages = qv_sdk::messages;
namespace text = qv_sdk::text;
using text::JsonArray;
using text::JsonObject;

constexpr std::size_t ADDRESS_BYTES = 6;

// Stands in for a missing handler, so that `answer_request` can be given a handler in any case.
awaitable<text::Json> refuse_every_request(const std::string& /*method*/, const JsonObject& /*params*/) {
  throw std::runtime_error("not supported by this harness");
}

}  // namespace

std::string random_address() { return messages::probe_address(random_hex(ADDRESS_BYTES)); }

WorkerHarness::WorkerHarness(std::shared_ptr<const qv_sdk::Manifest> manifest, HarnessOptions options)
    : manifest_(std::move(manifest)), options_(std::move(options)) {
  if (!options_.rpc_handler) {
    options_.rpc_handler = refuse_every_request;
  }
}

awaitable<void> WorkerHarness::within(awaitable<void> conversation) {
  const auto open_worker_and_run = [&]() -> awaitable<void> {
    session_ = co_await open_worker(*manifest_, options_.address, options_.engines, {.pool = options_.pool});
    // Awaited only now, because the conversation calls `session()`, which throws until the line
    // above has stored one.
    co_await std::move(conversation);
  };
  co_await loop::finally(open_worker_and_run(), [this]() -> awaitable<void> {
    // Empties the member before closing, so nothing can reach a session that is about to end. If
    // the worker couldn't be opened, there is nothing to close.
    if (std::optional<ipc::WorkerSession> opened = std::exchange(session_, std::nullopt)) {
      co_await opened->close();
    }
  });
}

ipc::WorkerSession& WorkerHarness::session() {
  if (!session_) {
    throw std::logic_error("harness used outside its context manager");
  }
  return *session_;
}

// Sends a question and waits for the answer under two time limits. The silence timeout starts anew
// with each frame, and the question timeout covers the whole wait. With the defaults of 30 and 120
// seconds, a worker that logs every 10 seconds is never silent for too long, but is killed after
// 120.
template <class Command>
awaitable<JsonObject> WorkerHarness::ask(Command question, std::string request_id, const char* name) {
  const commands::Question shared{request_id, options_.home_dir, options_.catalog_dir};
  session().send_control(Command::ACTION, shared.all_fields(question.fields()));
  if (auto answer =
          co_await loop::with_timeout(wait_for_answer(std::move(request_id), name), options_.question_timeout)) {
    co_return *std::move(answer);
  }
  // Only kills the process. The session stays open until the exception reaches `within`, which
  // closes it.
  co_await ipc::force_kill_process(session().worker().process);
  throw QuestionFailed(fmt::format("worker pid={} did not answer {} within {}s and was killed", session().pid(), name,
                                   text::write_real(options_.question_timeout.count())));
}

awaitable<JsonObject> WorkerHarness::wait_for_answer(std::string request_id, const char* name) {
  while (std::optional<qv_sdk::Message> frame = co_await session().receive(options_.silence_timeout)) {
    // Skips progress, logs and the like, but each such frame has already restarted the silence
    // timeout.
    if (messages::class_of(*frame) != messages::RPC) {
      continue;
    }
    ipc::Rpc request = ipc::Rpc::read(*std::move(frame));
    // Compared before the handler is asked, or the answer to our own question would be treated as
    // a request of the worker.
    if (request.request_id == request_id) {
      co_return std::move(request.params);
    }
    co_await ipc::answer_request(session(), std::move(request), options_.rpc_handler);
  }
  throw QuestionFailed(fmt::format("worker exited without answering {}", name));
}

awaitable<JsonArray> WorkerHarness::probe(std::vector<std::string> urls) {
  JsonObject answer = co_await ask(commands::Probe{std::move(urls)}, "probe-1", "the probe");
  co_return text::or_empty<JsonArray>(answer.move_out(commands::Probe::VERDICTS));
}

awaitable<JsonObject> WorkerHarness::ask_about(std::string url, JsonObject answers, bool wizard) {
  return ask(commands::AskAbout{std::move(url), std::move(answers), wizard}, "ask-1", "ask_about");
}

awaitable<JsonObject> WorkerHarness::searches() { return ask(commands::Searches(), "searches-1", "searches"); }

void WorkerHarness::start(commands::Start order) {
  // Overwrites whatever the caller has set, since the folder depends on the project and the
  // plug-in's id. The project's folder must therefore be set before.
  order.state_dir = commands::state_dir_of(order.project_dir, manifest_->id);
  session().send(order);
}

awaitable<RunResult> WorkerHarness::collect(OnRecord on_record) {
  co_return co_await plugins::collect(session(), options_.silence_timeout, options_.rpc_handler, std::move(on_record));
}

}  // namespace qv_core::plugins
