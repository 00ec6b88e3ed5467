#include "qv_core/plugins/harness.hpp"

#include <fmt/core.h>

#include "qv_core/secrets.hpp"
#include "qv_sdk/clock_scale.hpp"
#include "qv_sdk/logger.hpp"
#include "qv_sdk/manifest.hpp"
#include "qv_sdk/records.hpp"
#include "qv_sdk/text/real.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::plugins {
namespace {

namespace fs = std::filesystem;
namespace messages = qv_sdk::messages;
namespace text = qv_sdk::text;
namespace this_coro = boost::asio::this_coro;
using qv_sdk::Message;
using qv_sdk::RecordKind;
using text::Json;
using text::JsonArray;
using text::JsonObject;
using text::or_empty;

constexpr qv_sdk::Logger LOG("qv_core.plugins.harness");
constexpr std::size_t ADDRESS_BYTES = 6;

void add_folders(JsonObject& fields, const std::optional<fs::path>& home, const std::optional<fs::path>& catalog) {
  if (home) {
    fields.set("home_dir", home->string());
  }
  if (catalog) {
    fields.set("catalog_dir", catalog->string());
  }
}

void sort_record(Json record, RunResult& result) {
  const auto kind = text::member_of<RecordKind>(to_text(record["kind"]));
  if (!kind) {
    ++result.unknown;
    return;
  }
  switch (*kind) {
    case RecordKind::ITEM:
      result.items.push_back(std::move(record));
      break;
    case RecordKind::GROUP:
      result.groups.push_back(std::move(record));
      break;
    case RecordKind::CHECKPOINT:
      result.checkpoints.push_back(std::move(record));
      break;
    case RecordKind::OUTCOME:
      result.outcome.emplace(std::move(record));
      break;
    case RecordKind::RESOLUTION:
      result.resolutions.push_back(std::move(record));
      break;
  }
}

}  // namespace

bool RunResult::resumable() const { return !checkpoints.empty() && is_true(checkpoints.back()["resumable"]); }

std::optional<std::string> RunResult::result() const {
  return outcome ? std::optional(to_text((*outcome)["result"])) : std::nullopt;
}

struct WorkerHarness::Question {
  const char* action;
  const char* name;  ///< in a message
  std::string request_id;
  JsonObject fields{};
};

WorkerHarness::WorkerHarness(std::shared_ptr<const qv_sdk::Manifest> manifest, HarnessOptions options)
    : manifest_(std::move(manifest)), options_(std::move(options)) {
  if (options_.address.empty()) {
    options_.address = messages::probe_address(random_hex(ADDRESS_BYTES));
  }
}

awaitable<void> WorkerHarness::within(awaitable<void> conversation) {
  const engines::Lease lease = options_.engines.get().lease(*manifest_);
  session_ = co_await ipc::open_session(ipc::python_worker_command(manifest_->entry_path()), options_.address,
                                        {.env_extra = lease.env(), .on_close = [lease] { lease.release(); }});
  std::exception_ptr failure;
  try {
    co_await std::move(conversation);
  } catch (...) {
    failure = std::current_exception();
  }

  ipc::WorkerSession closing = *std::exchange(session_, std::nullopt);
  co_await this_coro::throw_if_cancelled(false);  // for this one wait; the task stays cancelled if it is
  try {
    co_await closing.close();
  } catch (...) {
    if (!failure) {
      failure = std::current_exception();
    } else if (!loop::is_cancellation(std::current_exception())) {
      LOG.because(std::current_exception()).error("what a worker held could not be given back");
    }
  }
  co_await this_coro::throw_if_cancelled(true);
  if (failure) {
    std::rethrow_exception(failure);
  }
}

ipc::WorkerSession& WorkerHarness::session() {
  if (!session_) {
    throw std::logic_error("harness used outside its context manager");
  }
  return *session_;
}

awaitable<JsonArray> WorkerHarness::probe(std::vector<std::string> urls, std::string request_id) {
  JsonObject answer = co_await ask({"probe", "the probe", std::move(request_id), {{"urls", text::array_of(urls)}}});
  co_return or_empty<JsonArray>(answer.take("verdicts"));
}

awaitable<JsonObject> WorkerHarness::ask_about(std::string url, JsonObject answers, bool wizard,
                                               std::string request_id) {
  JsonObject fields{{"url", std::move(url)}, {"answers", std::move(answers)}, {"wizard", wizard}};
  return ask({"ask_about", "ask_about", std::move(request_id), std::move(fields)});
}

awaitable<JsonObject> WorkerHarness::searches(std::string request_id) {
  return ask({"searches", "searches", std::move(request_id)});
}

awaitable<JsonObject> WorkerHarness::ask(Question question) {
  JsonObject fields{{"request_id", question.request_id}};
  fields.update(std::move(question.fields));
  add_folders(fields, options_.home_dir, options_.catalog_dir);
  session().send_control(question.action, std::move(fields));

  std::optional<JsonObject> answer;
  co_await loop::race(listen(question, answer), loop::sleep(qv_sdk::to_duration(options_.question_timeout)));
  if (answer) {
    co_return *std::move(answer);
  }
  co_await ipc::force_kill_process(session().worker().process);
  throw Unanswered(fmt::format("worker pid={} did not answer {} within {}s and was killed", session().pid(),
                               question.name, text::write_real(options_.question_timeout)));
}

awaitable<void> WorkerHarness::listen(const Question& question, std::optional<JsonObject>& answer) {
  while (std::optional<Message> frame = co_await session().receive(options_.silence_timeout)) {
    if (messages::class_of(*frame) != messages::RPC) {
      continue;
    }
    if ((*frame)["request_id"] == question.request_id) {
      answer = or_empty<JsonObject>(frame->take("params"));
      co_return;
    }
    co_await answer_request(*std::move(frame));
  }
  throw Unanswered(fmt::format("worker exited without answering {}", question.name));
}

awaitable<void> WorkerHarness::answer_request(Message request) {
  const std::string request_id = to_text(request["request_id"]);
  std::string refusal = "not supported by this harness";
  if (options_.rpc_handler) {
    try {
      Json result =
          co_await options_.rpc_handler(to_text(request["method"]), or_empty<JsonObject>(request.take("params")));
      session().send_control("rpc_result", {{"request_id", request_id}, {"result", std::move(result)}});
      co_return;
    } catch (const std::exception& error) {
      refusal = text::replace_invalid(error.what());  // it may name a file
    }
    loop::leave_if_cancelled(co_await this_coro::cancellation_state);
  }
  session().send_control("rpc_result", {{"request_id", request_id}, {"error", refusal}});
}

void WorkerHarness::start(const RunOrder& order) {
  JsonObject fields{{"run_id", order.run_id},
                    {"project_dir", order.project_dir.string()},
                    {"state_dir", (order.project_dir / "plugins" / manifest_->id).string()},
                    {"destination_root", order.destination_root.string()},
                    {"sources", text::array_of(order.sources)},
                    {"settings", order.settings},
                    {"resume", order.resume},
                    {"locale", order.locale}};
  add_folders(fields, order.home_dir, order.catalog_dir);
  fields.set_present({{"section_settings", order.section_settings}});
  session().send_control("start", std::move(fields));
}

awaitable<RunResult> WorkerHarness::collect(std::function<void(const Json&)> on_record) {
  RunResult result;
  while (std::optional<Message> frame = co_await session().receive(options_.silence_timeout)) {
    const std::optional<messages::MessageClass> message_class = messages::known_class(*frame);
    if (message_class == messages::STATE) {
      for (Json& record : or_empty<JsonArray>(frame->take("records"))) {
        if (on_record) {
          on_record(record);
        }
        sort_record(std::move(record), result);
      }
    } else if (message_class == messages::PROGRESS) {
      result.boards.push_back(or_empty<JsonArray>(frame->take("rows")));
    } else if (message_class == messages::LOG) {
      result.journal.emplace_back(JsonObject{{"key", frame->take("key")},
                                             {"params", or_empty<JsonObject>(frame->take("params"))},
                                             {"category", frame->take("category")}});
    } else if (message_class == messages::RPC) {
      result.rpc_calls.emplace_back(to_text((*frame)["method"]), or_empty<JsonObject>((*frame)["params"]));
      co_await answer_request(*std::move(frame));
    } else {
      ++result.unknown;
    }
  }
  co_return result;
}

}  // namespace qv_core::plugins
