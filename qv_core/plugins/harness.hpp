#pragma once

#include <cstddef>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "qv_core/engines/leases.hpp"
#include "qv_core/ipc/session.hpp"

/// The core's half of one conversation with a worker that is started for it:
///
///   WorkerHarness harness(plugin.manifest, {.home_dir = home, .engines = engines});
///   const JsonArray verdicts = co_await harness.within(harness.probe(urls));
///
/// It can also carry one run to its end, to see how a plug-in behaves. That has none of the policy of the core's own
/// runs: no queue, no database and no journal.
namespace qv_core::plugins {

// In real seconds.
inline constexpr double DEFAULT_SILENCE_TIMEOUT = 30.0;    ///< for any one frame
inline constexpr double DEFAULT_QUESTION_TIMEOUT = 120.0;  ///< for an answer, however much else the worker says

/// Answers a worker's request, or refuses it by failing: the worker gets the error's text.
using RpcHandler = std::function<awaitable<qv_sdk::text::Json>(std::string method, qv_sdk::text::JsonObject params)>;

/// The worker has ended without an answer, or was killed for not coming to one.
class Unanswered : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// All that a worker has said in a run, in its order and as it said it.
struct RunResult {
  qv_sdk::text::JsonArray items;
  qv_sdk::text::JsonArray groups;
  qv_sdk::text::JsonArray checkpoints;
  std::optional<qv_sdk::text::Json> outcome;    ///< the last one
  qv_sdk::text::JsonArray journal;              ///< "key", "params" and "category" of each line
  std::vector<qv_sdk::text::JsonArray> boards;  ///< the rows of each frame of progress
  std::vector<std::pair<std::string, qv_sdk::text::JsonObject>> rpc_calls;
  std::size_t unknown = 0;  ///< frames and records that have no place here
  qv_sdk::text::JsonArray resolutions;

  /// By the last checkpoint. Without one, a run can't be continued.
  bool resumable() const;

  /// Nothing if the worker has died without saying.
  std::optional<std::string> result() const;
};

struct HarnessOptions {
  std::string address{};     ///< a fresh one with the role "probe", if this is empty
  RpcHandler rpc_handler{};  ///< without one, every request is refused
  double silence_timeout = DEFAULT_SILENCE_TIMEOUT;
  double question_timeout = DEFAULT_QUESTION_TIMEOUT;
  std::optional<std::filesystem::path> home_dir{};  ///< these two go with each question, and not with a run
  std::optional<std::filesystem::path> catalog_dir{};
  std::reference_wrapper<engines::Leases> engines = engines::NO_ENGINES;
};

struct RunOrder {
  std::string run_id;
  std::filesystem::path project_dir;
  std::filesystem::path destination_root;
  std::vector<std::string> sources;
  qv_sdk::text::JsonObject settings{};
  bool resume = false;
  std::string locale = "en";
  std::optional<std::filesystem::path> home_dir{};
  std::optional<std::filesystem::path> catalog_dir{};
  std::optional<qv_sdk::text::JsonObject> section_settings{};
};

/// One task uses it at a time. All that talks to the worker does so inside `within`, and fails as a session does.
class WorkerHarness {
 public:
  explicit WorkerHarness(std::shared_ptr<const qv_sdk::Manifest> manifest, HarnessOptions options = {});

  /// Starts a worker, and then awaits `conversation`. However that ends, its cancelling included, the worker is gone
  /// and its engines are given back before this does.
  awaitable<void> within(awaitable<void> conversation);

  template <class Answer>
  awaitable<Answer> within(awaitable<Answer> conversation) {
    std::optional<Answer> answer;
    const auto keep = [&]() -> awaitable<void> { answer = co_await std::move(conversation); };
    co_await within(keep());
    co_return *std::move(answer);
  }

  /// Throws std::logic_error outside `within`.
  ipc::WorkerSession& session();

  // The questions. They answer the worker's requests meanwhile, and pass over all else that it says. Beyond the
  // failures of a session, they throw Unanswered and UnknownMessageClass.

  /// The verdicts as they came: match them to the addresses by their "url".
  awaitable<qv_sdk::text::JsonArray> probe(std::vector<std::string> urls, std::string request_id = "probe-1");
  awaitable<qv_sdk::text::JsonObject> ask_about(std::string url, qv_sdk::text::JsonObject answers = {},
                                                bool wizard = false, std::string request_id = "ask-1");
  awaitable<qv_sdk::text::JsonObject> searches(std::string request_id = "searches-1");

  // A run.

  void start(const RunOrder& order);
  void stop() { session().send_control("stop"); }

  /// Reads until the worker ends. `on_record` sees each record as it comes, and may call `stop`.
  awaitable<RunResult> collect(std::function<void(const qv_sdk::text::Json&)> on_record = {});

 private:
  struct Question;

  awaitable<qv_sdk::text::JsonObject> ask(Question question);
  awaitable<void> listen(const Question& question, std::optional<qv_sdk::text::JsonObject>& answer);
  awaitable<void> answer_request(qv_sdk::Message request);

  std::shared_ptr<const qv_sdk::Manifest> manifest_;
  HarnessOptions options_;
  std::optional<ipc::WorkerSession> session_;
};

}  // namespace qv_core::plugins
